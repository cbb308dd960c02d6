import { expect, test } from 'vitest'
import { pixelsIn } from './small'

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
