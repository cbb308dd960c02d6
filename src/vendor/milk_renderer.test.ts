import { expect, test, vi } from 'vitest'

test('where an OffscreenCanvas has no WebGL, the renderer draws on an element', async () => {
  const get = vi.spyOn(OffscreenCanvas.prototype, 'getContext').mockReturnValue(null)
  await import('./milk_renderer')
  const canvas = document.createElement('canvas')
  const renderer = window.butterchurn?.createVisualizer(new AudioContext(), canvas, { width: 8, height: 8 })
  expect(renderer?.internalCanvas).toBeInstanceOf(HTMLCanvasElement)
  expect(OffscreenCanvas).toBeTypeOf('function')
  get.mockRestore()
})
