// The pictures of a scene.

interface SceneImageEntry {
  img: CanvasImageSource | null
  ok: boolean
  /** It came without its server's leave: a canvas that shows it can no longer be read. */
  closed: boolean
}

/** Different pictures of a scene, and the pixels of all together. */
const MOST = 48
const PIXELS = 32_000_000
const LONGEST = 2048
/** A drawing has no size of its own, and drawing it anew in each frame may take any time. */
const DRAWING = 1024

declare global {
  interface Window {
    /** A broadcast reads the page's canvases. */
    __zvLiveOn?: boolean
  }
}

export type Pictures = ReturnType<typeof makePictures>

export function makePictures() {
  const entries = new Map<string, SceneImageEntry>()
  let pixels = 0

  function load(src: string) {
    const entry: SceneImageEntry = { img: null, ok: false, closed: false }
    entries.set(src, entry)
    const attempt = (open: boolean) => {
      const img = new Image()
      if (open) img.crossOrigin = 'anonymous'
      img.onload = () => {
        entry.closed = !open
        entry.img = fitted(img)
        entry.ok = !!entry.img
      }
      img.onerror = () => open && attempt(false)
      img.src = src
    }
    attempt(true)
    return entry
  }

  /** A copy of bounded size. None when the scene has too many pixels. */
  function fitted(img: HTMLImageElement) {
    const drawing = /svg/i.test(img.src.slice(0, 200))
    const [w, h] = [img.naturalWidth || DRAWING, img.naturalHeight || DRAWING]
    const scale = drawing ? DRAWING / Math.max(w, h) : Math.min(1, LONGEST / Math.max(w, h))
    const canvas = document.createElement('canvas')
    canvas.width = Math.max(1, Math.round(w * scale))
    canvas.height = Math.max(1, Math.round(h * scale))
    pixels += canvas.width * canvas.height
    if (pixels > PIXELS) return null
    canvas.getContext('2d')?.drawImage(img, 0, 0, canvas.width, canvas.height)
    return canvas
  }

  /** The picture, once it is there; asking for it loads it. */
  return (src: unknown) => {
    if (typeof src !== 'string' || !src) return null
    const entry = entries.get(src) ?? (entries.size < MOST ? load(src) : undefined)
    return entry?.ok && !(entry.closed && window.__zvLiveOn) ? entry.img : null
  }
}
