import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startElement } from '../../audio/element'
import { setFrame } from '../../audio/features'
import { setSpectrumOn } from '../../audio/spectrum_mode'
import { _setSpecStrip, foreground, glow, startLayout } from '../../core/layout/layout'
import { part } from '../../core/markup'
import { _SKIN_DEFAULT, _skinCfg } from '../../skins/skin_config'
import { _SPEC_MOD_FORMS_BUILTIN } from '../../skins/spectrum_forms'
import { _SPEC_DEFAULT, setSpec } from '../../spectrum/config'
import { loop, startLoop } from '../loop'

let cover = ''
vi.mock('/src/storage/covers', async (original) => ({
  ...(await original<object>()),
  coverData: () => cover,
}))

// Ten minutes after the page was opened.
let clock = 600_000
beforeEach(() => {
  vi.stubGlobal('requestAnimationFrame', () => 0)
  vi.spyOn(performance, 'now').mockImplementation(() => clock)
  setSpec({ ..._SPEC_DEFAULT, gpu: false })
  Object.assign(_skinCfg, _SKIN_DEFAULT, { camBeat: false })
  startElement()
  startLayout()
  startLoop()
  setSpectrumOn(true)
  music(0.6)
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  cover = ''
})

const music = (level: number) => {
  setFrame(new Float32Array(64).fill(level))
}
function frames(count: number) {
  for (let i = 0; i < count; i++) {
    clock += 1000 / 60
    loop()
  }
}
/** How much the strongest light on a surface covers: 0 to 255. */
function brightest(
  surface: { canvas: HTMLCanvasElement; ctx: CanvasRenderingContext2D } | null,
  rows = surface?.canvas.height,
) {
  if (!surface || !rows) throw new Error('no surface')
  return surface.ctx
    .getImageData(0, 0, surface.canvas.width, rows)
    .data.reduce((a, b, i) => (i % 4 === 3 ? Math.max(a, b) : a), 0)
}

test.each([..._SPEC_MOD_FORMS_BUILTIN.map(({ v }) => v), 'gone'])(
  '%s: drawn with music, gone when off',
  (v) => {
    setSpec({ shape: v })
    frames(20)
    expect(brightest(foreground)).toBeGreaterThan(60)
    setSpectrumOn(false)
    frames(60)
    expect(brightest(foreground)).toBe(0)
  },
)

test.each(['neon-ring', 'tunnel'])('%s: turns evenly after days, too', (v) => {
  const arc = vi.spyOn(CanvasRenderingContext2D.prototype, 'arc')
  const ellipse = vi.spyOn(CanvasRenderingContext2D.prototype, 'ellipse')
  clock = 7 * 86_400_000
  setSpec({ shape: v })
  frames(2)
  const angles = [...arc.mock.calls.map((call) => call[3]), ...ellipse.mock.calls.map((call) => call[4])]
  // Browsers keep them in single precision.
  expect(Math.max(...angles.map((angle) => Math.abs(angle - Math.fround(angle))))).toBeLessThan(1e-5)
})

test('what was bright fades away wholly', () => {
  frames(20)
  expect(brightest(glow)).toBeGreaterThan(100)
  music(0.0015) // too quiet for a line, too loud for the glow to rest
  frames(120)
  expect(brightest(glow)).toBeLessThan(3)
})

test('the mirror wave fades when the music stops, and does not flash up white where its lines meet', () => {
  const white = () => {
    const { canvas, ctx } = foreground as NonNullable<typeof foreground>
    const { data } = ctx.getImageData(canvas.width / 2, 0, 1, canvas.height)
    let most = 0
    for (let i = 0; i < data.length; i += 4)
      most = Math.max(most, (Math.min(...data.subarray(i, i + 3)) * (data[i + 3] as number)) / 255)
    return most
  }
  frames(20)
  music(0)
  let last = white()
  for (let i = 0; i < 12; i++) {
    frames(1)
    expect(white()).toBeLessThan(last + 5)
    last = white()
  }
})

test('the tower turns evenly, however the bass changes', () => {
  setSpec({ shape: '3d-bars' })
  // A single column stands out: its rectangle is the highest.
  const places: number[] = []
  const fill = vi.spyOn(CanvasRenderingContext2D.prototype, 'fillRect')
  for (let i = 0; i < 40; i++) {
    const frame = new Float32Array(64)
    frame[0] = 1
    frame[4] = i % 2 ? 0.5 : 0
    setFrame(frame)
    fill.mockClear()
    frames(1)
    const columns = fill.mock.calls.filter(([, , w]) => w < 60)
    const highest = columns.reduce((a, b) => (b[3] > a[3] ? b : a))
    places.push(highest[0] + highest[2] / 2)
  }
  const steps = places.slice(1).map((x, i) => Math.abs(x - (places[i] as number)))
  expect(Math.max(...steps.slice(5))).toBeLessThan(6)
  expect(places[39]).not.toBeCloseTo(places[5] as number)
})

test('a cover that was skipped while it loaded is drawn when its song comes back', async () => {
  setSpec({ shape: 'cover-particles' })
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = 8
  const pen = canvas.getContext('2d') as CanvasRenderingContext2D
  pen.fillStyle = '#0f0'
  pen.fillRect(0, 0, 8, 8)
  const picture = canvas.toDataURL()
  for (cover of [picture, '', picture]) frames(1)
  const green = () => {
    frames(1)
    const { width, height } = (foreground as NonNullable<typeof foreground>).canvas
    const { data } = (foreground as NonNullable<typeof foreground>).ctx.getImageData(0, 0, width, height)
    return data.some((_, i) => i % 4 === 1 && (data[i] as number) > 150 && (data[i + 1] as number) < 40)
  }
  await expect.poll(green).toBe(true)
})

test('a scene is drawn by its engine in the middle of the surface; without the engine, the mirror wave stands in', async () => {
  const disc = { kind: 'rect', color: '#f00', base: { r: 0.2 } }
  setSpec({ shape: 'custom', viz: { layers: [disc] } })
  const { ctx, canvas } = foreground as NonNullable<typeof foreground>
  const red = () => {
    frames(1)
    return [...ctx.getImageData(canvas.width / 2, canvas.height * 0.45, 1, 1).data].join() === '255,0,0,255'
  }
  expect(red()).toBe(false)
  expect(brightest(foreground)).toBeGreaterThan(60)
  await import('../../modengine/modengine')
  expect(red()).toBe(true)
  setSpectrumOn(false)
  expect(red()).toBe(false)
  delete window.ModEngine
})

test('the tunnel fills the picture, but ends before its edge where that is in sight', () => {
  setSpec({ shape: 'tunnel' })
  const edge = () => {
    frames(60)
    let most = 0
    for (let i = 0; i < 20; i++) {
      frames(3)
      most = Math.max(most, brightest(foreground, 3))
    }
    return most
  }
  const full = edge()
  part('#wavePanel').classList.add('show')
  expect([full > 60, edge() < 8]).toEqual([true, true])
  _setSpecStrip(true)
  expect(edge()).toBeLessThan(20) // the last rings lie closer together
  _setSpecStrip(false)
})
