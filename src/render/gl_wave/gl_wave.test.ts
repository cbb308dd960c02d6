import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { startElement } from '../../audio/element'
import { setFrame } from '../../audio/features'
import { setSpectrumOn } from '../../audio/spectrum_mode'
import { foreground, startLayout, W } from '../../core/layout/layout'
import { part } from '../../core/markup'
import { startStatus } from '../../core/status/status'
import { startRows } from '../../shell/settings/rows'
import { _SPEC_DEFAULT, setSpec } from '../../spectrum/config'
import { loop, startLoop } from '../loop'
import { startGlWave } from './gl_wave'

// One test: the layer keeps its canvas for as long as the page lives.
let clock = 1000
beforeEach(async () => {
  await page.viewport(240, 160) // WebGL is slow without a graphics processor
  vi.stubGlobal('requestAnimationFrame', () => 0)
  vi.spyOn(performance, 'now').mockImplementation(() => clock)
  setSpec(_SPEC_DEFAULT)
  startStatus()
  startElement()
  startLayout()
  startLoop()
  startGlWave()
  startRows()
  setSpectrumOn(true)
  setFrame(new Float32Array(64).fill(0.6))
})
afterEach(async () => {
  await page.viewport(390, 844)
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

const layer = () => part<HTMLCanvasElement>('#specFx')
function frames(count: number) {
  for (let i = 0; i < count; i++) {
    clock += 1000 / 60
    loop()
  }
}
/** Where the wave of this frame is: on the layer, in 2D, or on both. */
function drawn() {
  frames(1)
  const gl = layer().getContext('webgl') as WebGLRenderingContext
  const { width, height } = layer()
  const pixels = new Uint8Array(width * height * 4)
  gl.readPixels(0, 0, width, height, gl.RGBA, gl.UNSIGNED_BYTE, pixels)
  const flat = foreground?.ctx.getImageData(0, 0, W, foreground.canvas.height).data ?? pixels
  const lit = (data: Uint8Array | Uint8ClampedArray) => data.some((value, i) => i % 4 !== 3 && value > 120)
  return { layer: layer().style.display !== 'none' && lit(pixels), flat: lit(flat) }
}

test('the wave goes on in 2D while the graphics processor is gone, and comes back with it', async () => {
  frames(10)
  expect(drawn()).toEqual({ layer: true, flat: false })
  const state = part('#specGpuVal')
  const loss = layer().getContext('webgl')?.getExtension('WEBGL_lose_context')

  // It can be restored once everyone has heard of the loss.
  const lost = new Promise((told) => layer().addEventListener('webglcontextlost', () => setTimeout(told)))
  loss?.loseContext()
  expect(drawn()).toEqual({ layer: false, flat: true }) // the very next frame
  expect(state.textContent).toBe('已回退 · 2D')
  await lost
  loss?.restoreContext()
  await expect.poll(() => state.textContent).toBe('GPU · 省电')
  expect(drawn()).toEqual({ layer: true, flat: false })

  part('#specGpuBtn').click()
  expect(drawn()).toEqual({ layer: false, flat: true })
  part('#specGpuBtn').click()
  expect(drawn()).toEqual({ layer: true, flat: false })
  setSpec({ gpu: 'false' as unknown as boolean }) // as mods of the wave store it
  expect(drawn()).toEqual({ layer: false, flat: true })
  setSpec({ gpu: true, shape: 'ring' })
  expect(drawn()).toEqual({ layer: false, flat: true })
})
