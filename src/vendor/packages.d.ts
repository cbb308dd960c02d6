// What is used of the packages that bring no types of their own.

declare module 'butterchurn' {
  const butterchurn: import('../render/milk/package').Renderer
  export default butterchurn
}
declare module 'butterchurn-presets/all.js' {
  const presets: Record<string, import('../render/milk/package').MilkPreset>
  export default presets
}
declare module 'butterchurn-presets/imageData.js' {
  const images: object
  export default images
}
