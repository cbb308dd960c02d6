import { expect, test, vi } from 'vitest'
import { pixelsIn, small } from './small'

test.each(['png', 'jpeg', 'webp'])(
  'a picture says how large it is before it is decoded: %s',
  async (kind) => {
    const canvas = new OffscreenCanvas(3000, 200)
    canvas.getContext('2d')?.fillRect(0, 0, 9, 9)
    const picture = await canvas.convertToBlob({ type: `image/${kind}` })
    expect(picture.type).toBe(`image/${kind}`)
    expect(pixelsIn(new DataView(await picture.arrayBuffer())) / 3000).toBeCloseTo(200, -1)
  },
)

test('a picture becomes smaller, but not where the browser would give noise for it', async () => {
  const canvas = new OffscreenCanvas(1024, 600)
  canvas.getContext('2d')?.fillRect(0, 0, 9, 9)
  const picture = await canvas.convertToBlob()
  expect((await createImageBitmap(await small(picture))).width).toBe(512)
  const noise = new ImageData(crypto.getRandomValues(new Uint8ClampedArray(64)), 4)
  const read = vi.spyOn(OffscreenCanvasRenderingContext2D.prototype, 'getImageData').mockReturnValue(noise)
  expect(await small(picture)).toBe(picture)
  read.mockRestore()
})
