import { pictureOf } from '../../core/outside_picture'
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
  { bufferView, uri }: { bufferView?: number; uri?: string },
  room: { left: number },
): Promise<Picture | null> {
  try {
    let bytes: Blob
    if (bufferView !== undefined) {
      const view = json.bufferViews[bufferView]
      if (!view) return null
      const all = new Uint8Array(bin.buffer as ArrayBuffer, bin.byteOffset, bin.byteLength)
      const from = view.byteOffset ?? 0
      bytes = new Blob([all.subarray(from, from + view.byteLength)])
    } else if (uri?.startsWith('data:')) bytes = await (await fetch(uri)).blob()
    else return null
    return await fitted(await pictureOf(bytes), room, bytes)
  } catch {
    return null
  }
}

async function fitted(img: HTMLImageElement, room: { left: number }, bytes: Blob): Promise<Picture | null> {
  const { naturalWidth: w, naturalHeight: h } = img
  const scale = Math.min(1, LONGEST / Math.max(w, h))
  const [width, height] = [w, h].map((side) => Math.max(1, Math.round(side * scale))) as [number, number]
  room.left -= width * height
  if (room.left < 0) return null
  try {
    // Beside the page's thread, and as a texture wants it: the thread would else decode it once more.
    return await createImageBitmap(bytes, {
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
