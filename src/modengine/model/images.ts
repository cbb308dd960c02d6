import type { GlbFile } from './glb'

export type Picture = ImageBitmap | HTMLImageElement | HTMLCanvasElement

/** Longer sides do not fit every graphics processor, and nobody sees the difference. */
const LONGEST = 2048
const PIXELS = 32_000_000

/** Pixels that the pictures of a model may still take. */
export const pictureRoom = () => ({ left: PIXELS })

/** A picture out of the file itself. Whatever goes wrong with it, the figure is drawn without. */
export async function decodeImage(
  { json, bin }: GlbFile,
  { bufferView, mimeType = 'image/png', uri }: { bufferView?: number; mimeType?: string; uri?: string },
  room: { left: number },
): Promise<Picture | null> {
  let url = ''
  let blob: Blob | undefined
  try {
    if (bufferView !== undefined) {
      const view = json.bufferViews[bufferView]
      if (!view) return null
      const bytes = new Uint8Array(bin.buffer as ArrayBuffer, bin.byteOffset, bin.byteLength)
      const from = view.byteOffset ?? 0
      blob = new Blob([bytes.subarray(from, from + view.byteLength)], { type: mimeType })
      url = URL.createObjectURL(blob)
    } else if (uri?.startsWith('data:')) url = uri
    else return null
    const img = new Image()
    await new Promise((resolve, reject) => {
      img.onload = resolve
      img.onerror = reject
      img.src = url
    })
    return await fitted(img, room, blob)
  } catch {
    return null
  } finally {
    if (url.startsWith('blob:')) URL.revokeObjectURL(url)
  }
}

async function fitted(img: HTMLImageElement, room: { left: number }, blob?: Blob): Promise<Picture | null> {
  const { naturalWidth: w, naturalHeight: h } = img
  const scale = Math.min(1, LONGEST / Math.max(w, h))
  const [width, height] = [w, h].map((side) => Math.max(1, Math.round(side * scale))) as [number, number]
  room.left -= width * height
  if (room.left < 0) return null
  try {
    // Beside the page's thread, and as a texture wants it: the thread would else decode it once more.
    return await createImageBitmap(blob ?? img, {
      ...({ premultiplyAlpha: 'none', colorSpaceConversion: 'none' } as const),
      ...(scale < 1 && { resizeWidth: width, resizeHeight: height }),
    })
  } catch {
    // An older browser.
  }
  if (scale === 1) {
    await img.decode()
    return img
  }
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width, height })
  canvas.getContext('2d')?.drawImage(img, 0, 0, width, height)
  return canvas
}
