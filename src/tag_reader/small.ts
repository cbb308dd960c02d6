import { readsTrue } from '../core/reads_true'

const SIDE = 512
/** Pixels. A small file may hold gigabytes of them, which would end the page at every start. */
const MOST = 64_000_000
/** Other things may stand before a photo's size, bytes. */
const HEAD = 1 << 18

/** As many as the picture's first bytes tell. */
export function pixelsIn(head: DataView) {
  const kind = head.getUint32(0)
  if (kind === 0x89504e47) return head.getUint32(16) * head.getUint32(20) // PNG
  if (kind === 0x47494638) return head.getUint16(6, true) * head.getUint16(8, true) // GIF
  if (kind === 0x52494646) {
    const webp = head.getUint8(15)
    if (webp === 0x58) return (head.getUint32(23, true) >>> 8) * (head.getUint32(26, true) >>> 8)
    const [at, shift] = webp === 0x4c ? [21, 14] : [26, 16]
    const sides = head.getUint32(at, true)
    return (sides & 0x3fff) * ((sides >>> shift) & 0x3fff)
  }
  // A photo is made of parts, and one of them tells its size.
  for (let at = 2; at + 9 < head.byteLength; at += 2 + head.getUint16(at + 2)) {
    const part = head.getUint16(at)
    if (part === 0xffc0 || (part > 0xffc0 && part < 0xffd0 && part % 4))
      return head.getUint16(at + 5) * head.getUint16(at + 7)
  }
  return 0
}

/** The picture itself, or a smaller one. Rejects what is none. */
export async function small(picture: Blob): Promise<Blob> {
  const head = new DataView(await picture.slice(0, HEAD).arrayBuffer())
  if (pixelsIn(head) > MOST) throw new Error('too large')
  const image = await createImageBitmap(picture)
  const scale = SIDE / Math.max(image.width, image.height)
  if (scale >= 1) return picture
  const width = Math.max(1, Math.round(image.width * scale))
  const height = Math.max(1, Math.round(image.height * scale))
  const canvas = canDraw
    ? new OffscreenCanvas(width, height)
    : Object.assign(document.createElement('canvas'), { width, height })
  const context = canvas.getContext('2d') as CanvasRenderingContext2D
  if (!readsTrue(context)) return picture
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
