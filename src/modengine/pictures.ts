import { closedPicture, outsideBytes, pictureOf } from '../core/outside_picture'

// The pictures of a scene.

interface SceneImageEntry {
  img: CanvasImageSource | null
  /** It came without its server's leave: a canvas that shows it can no longer be read. */
  closed: boolean
}

/** Different pictures of a scene, and the pixels of all together. */
const MOST = 48
const PIXELS = 32_000_000
const LONGEST = 2048
/** A drawing has no size of its own. */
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
  let coming = 0

  async function load(src: string, entry: SceneImageEntry) {
    coming++
    try {
      const bytes = await outsideBytes(src).catch(() => null)
      entry.closed = !bytes
      entry.img = fitted(await (bytes ? pictureOf(bytes) : closedPicture(src)))
    } catch {
      // The layer is missing.
    }
    coming--
  }

  /** A copy of bounded size. None when the scene has too many pixels. */
  function fitted(img: HTMLImageElement) {
    const [w, h] = [img.naturalWidth || DRAWING, img.naturalHeight || DRAWING]
    const scale = Math.min(1, LONGEST / Math.max(w, h))
    const canvas = document.createElement('canvas')
    canvas.width = Math.max(1, Math.round(w * scale))
    canvas.height = Math.max(1, Math.round(h * scale))
    pixels += canvas.width * canvas.height
    if (pixels > PIXELS) return null
    const draw = () => canvas.getContext('2d')?.drawImage(img, 0, 0, canvas.width, canvas.height)
    draw()
    canvas.oncontextrestored = draw // else it stays empty once the graphics driver has started anew
    return canvas
  }

  /** The picture, once it is there; asking for it loads it. */
  const pictureAt = (src: unknown) => {
    if (typeof src !== 'string' || !src) return null
    let entry = entries.get(src)
    if (!entry && entries.size < MOST) {
      entry = { img: null, closed: false }
      entries.set(src, entry)
      void load(src, entry)
    }
    return entry && !(entry.closed && window.__zvLiveOn) ? entry.img : null
  }
  return Object.assign(pictureAt, { areComing: () => coming > 0 })
}
