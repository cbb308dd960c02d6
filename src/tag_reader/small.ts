const SIDE = 512

/** The picture itself, or a smaller one. Rejects what is none. */
export async function small(picture: Blob): Promise<Blob> {
  const image = await createImageBitmap(picture)
  const scale = SIDE / Math.max(image.width, image.height)
  if (scale >= 1) return picture
  const width = Math.max(1, Math.round(image.width * scale))
  const height = Math.max(1, Math.round(image.height * scale))
  const canvas = canDraw
    ? new OffscreenCanvas(width, height)
    : Object.assign(document.createElement('canvas'), { width, height })
  const context = canvas.getContext('2d') as CanvasRenderingContext2D
  context.imageSmoothingQuality = 'high'
  context.drawImage(image, 0, 0, width, height)
  image.close()
  const how = { type: 'image/jpeg', quality: 0.86 }
  if ('convertToBlob' in canvas) return canvas.convertToBlob(how)
  return new Promise((resolve, reject) => {
    canvas.toBlob((blob) => (blob ? resolve(blob) : reject(new Error('no picture'))), how.type, how.quality)
  })
}

/** Without it only the page can draw: older Safari. */
export const canDraw = typeof OffscreenCanvas !== 'undefined'
