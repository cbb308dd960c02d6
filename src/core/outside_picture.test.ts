import { expect, test, vi } from 'vitest'
import { closedPicture, outsideBytes, pictureOf } from './outside_picture'

test('what the bytes are decides whether it is a picture, not what they call themselves', async () => {
  const canvas = new OffscreenCanvas(30, 20)
  canvas.getContext('2d')
  for (const type of ['image/png', 'image/jpeg', 'image/webp']) {
    const bytes = await canvas.convertToBlob({ type })
    const image = await pictureOf(new Blob([bytes], { type: 'image/svg+xml' }))
    expect([type, image.naturalWidth]).toEqual([type, 30])
  }
  const drawing = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>'
  for (const type of ['image/svg+xml', 'image/png', ''])
    await expect(pictureOf(new Blob([drawing], { type }))).rejects.toThrow('no picture')
})

test('machines in the house are not asked, except the one that the page comes from', async () => {
  const asked = vi.spyOn(window, 'fetch').mockImplementation(async () => new Response('x'))
  for (const host of [
    '192.168.1.1',
    '127.0.0.2',
    '3232235777',
    '[::1]',
    '[::ffff:192.168.1.1]',
    '[fd00::1]',
    'router',
    'nas.local',
  ]) {
    await expect(outsideBytes(`http://${host}/x.png`)).rejects.toThrow('内网')
    expect(() => closedPicture(`//${host}/x.png`)).toThrow('内网')
  }
  expect(asked).not.toHaveBeenCalled()
  for (const address of ['https://example.com/x.png', '/x.png', 'data:image/png;base64,AA'])
    expect((await outsideBytes(address)).size).toBe(1)
  expect(asked).toHaveBeenCalledWith('/x.png', expect.objectContaining({ referrerPolicy: 'no-referrer' }))
})
