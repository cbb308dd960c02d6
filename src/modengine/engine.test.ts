/*
 * Draws scenes on a real canvas of 200 by 100 and judges them by the pixels that result, by spied
 * pen calls or by the messages sent to `onStatus`. The helper `lit` does the common work: it
 * empties the canvas, sets the scene, moves the clock on and draws one frame. Pictures and figures
 * arrive later, so those tests poll `lit` with one and the same scene object; a new object would
 * begin the loading again.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import './model/mode3d'
import { create } from './engine'

const loud = {
  bass: 1,
  mid: 0,
  treble: 0,
  level: 0,
  gate: 0,
  bands: new Float32Array(64),
  vars: {},
  W: 200,
  H: 100,
}
const quiet = { ...loud, bass: 0 }
const onStatus = vi.fn()
/**
 * It runs on through all tests, 16 ms for each frame, so that time never goes back.
 */
let now = 1000
let canvas: HTMLCanvasElement
let pen: CanvasRenderingContext2D
let engine: ReturnType<typeof create>
beforeEach(() => {
  canvas = document.createElement('canvas')
  Object.assign(canvas, { width: 200, height: 100 })
  pen = canvas.getContext('2d') as CanvasRenderingContext2D
  engine = create(canvas, { onStatus })
})
afterEach(() => {
  // A scene with one plain layer replaces whatever the test had, which lets go of its 3D figure.
  // An empty list would not do: it brings in the default scene.
  engine.setViz({ layers: [{}] })
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
  onStatus.mockClear()
  delete window.__zvLiveOn
})

/** Draws one frame and tells how many pixels show anything. */
function lit(viz: unknown, spec = loud) {
  pen.clearRect(0, 0, 200, 100)
  engine.setViz(viz)
  now += 16
  engine.frame(now, spec)
  // Four bytes make a pixel and the fourth is its alpha; 20 and less, such as the rim of a soft
  // edge, is not counted.
  return pen.getImageData(0, 0, 200, 100).data.filter((value, i) => i % 4 === 3 && value > 20).length
}
/**
 * On the surface's short side of 100 pixels the radius goes from 10 in silence to 40 at full bass.
 */
const disc = { kind: 'circle', base: { r: 0.1 }, bind: { r: { src: 'bass', out: [0.1, 0.4] } } }

test('a disc beats with the bass, in the middle of any surface', () => {
  const viz = { layers: [disc] }
  // The tolerance is wide because edge pixels are only partly covered: within 50 of 314 here,
  // within 500 of 5027 in the next line.
  expect(lit(viz, quiet)).toBeCloseTo(Math.PI * 100, -2)
  expect(lit(viz)).toBeCloseTo(Math.PI * 1600, -3)
  expect(pen.getImageData(100, 50, 1, 1).data[3]).toBe(255)
})

test('what is wrong with a layer or a scene costs nothing but itself', () => {
  const broken = [
    null,
    7,
    { type: 'image', src: {} },
    { kind: 'path', points: [[1]] },
    { base: 5, bind: 'x' },
  ]
  const one = lit({ layers: [disc] })
  // The same pixel count as for the disc alone shows that the broken layers neither drew anything
  // nor stopped the disc behind them.
  expect(lit({ layers: [...broken.slice(0, 4), disc] })).toBe(one)
  // None of these has a layer to draw, so the default scene takes their place.
  for (const viz of [undefined, {}, { layers: [] }, { layers: 'x' }]) expect(lit(viz)).toBeGreaterThan(100)
  // The pen is handed back with plain settings, whatever the layers did to it.
  expect([pen.globalAlpha, pen.globalCompositeOperation, pen.shadowBlur]).toEqual([1, 'source-over', 0])
})

test.each([
  ['adds its light', undefined, 255],
  ['covers what lies below', 'source-over', 0],
  ['covers it, too, where no browser knows the name', 'normal', 0],
])('a layer %s', (_, blend, light) => {
  // White lies below and black on top: adding black leaves 255, covering with it gives 0.
  lit({
    layers: [
      { ...disc, color: '#fff' },
      { ...disc, color: '#000', blend },
    ],
  })
  expect(pen.getImageData(100, 50, 1, 1).data[0]).toBe(light)
})

test('copies of a group stand around its middle, each in its own wedge', () => {
  const fills = vi.spyOn(pen, 'fill')
  // 0.4 rounds to no wedge, yet the children are drawn once; 30 is held at 24.
  for (const [mirror, copies] of [
    [0.4, 1],
    [6, 6],
    [30, 24],
  ]) {
    fills.mockClear()
    lit({ layers: [{ type: 'group', mirror, layers: [{ ...disc, base: { x: 0.2, y: 0 } }] }] })
    expect(fills).toHaveBeenCalledTimes(copies as number)
  }
})

test.each([
  ['discs', { base: { glow: 3 } }],
  ['squares', { kind: 'rect', base: { glow: 3 } }],
  ['paths', { kind: 'path', path: '1 2 '.repeat(9000), base: { glow: 3 }, walk: { n: 48 } }],
])('the worst scene leaves the page its time: %s', (_, thing) => {
  // Each of the four levels multiplies the work by 24 copies times 24 children. With the 24 layers
  // on top that makes 24 to the power of 9 things, so a frame can end in time only by leaving most
  // of them out.
  const nest = (depth: number): object =>
    depth ? { type: 'group', mirror: 24, layers: Array(24).fill(nest(depth - 1)) } : thing
  const blurs = vi.spyOn(pen, 'shadowBlur', 'set')
  const drawn = [vi.spyOn(pen, 'fill'), vi.spyOn(pen, 'stroke'), vi.spyOn(pen, 'lineTo')]
  lit({ layers: Array(24).fill(nest(4)) })
  const count = drawn.reduce((sum, { mock }) => sum + mock.calls.length, 0)
  expect(count).toBeGreaterThan(5)
  expect(count).toBeLessThan(9000)
  // Blurred drawing is costly, so it is counted apart from the other calls.
  expect(blurs.mock.calls.filter(([blur]) => blur > 0).length).toBeLessThanOrEqual(20)
})

test('a picture that its server keeps to itself is shown, but not while the canvas is being read', async () => {
  // A refused fetch stands for a server that does not let scripts read its picture.
  vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('no leave'))
  const white = document.createElement('canvas')
  white.getContext('2d')?.fillRect(0, 0, 300, 150)
  const viz = { layers: [{ type: 'image', src: white.toDataURL() }] }
  await expect.poll(() => lit(viz)).toBeGreaterThan(1000)
  window.__zvLiveOn = true
  expect(lit(viz)).toBe(0)
})

const figures = () => document.querySelectorAll('canvas').length

test('a figure dances beside the other layers; one 3D canvas at most, however often the scene changes', async () => {
  const before = figures()
  const scene = (model: string) => ({
    layers: [
      { type: '3d', model },
      { type: '3d', model },
    ],
  })
  // Every call makes a new scene object, so the figure is dropped and begun again twenty times; a
  // canvas that stayed behind would show up in the count below.
  for (let i = 0; i < 20; i++) lit(scene('/models/robot.glb'))
  const robot = scene('/models/robot.glb')
  lit(robot)
  expect(engine.waits()).toBe(true)
  await expect.poll(() => lit(robot)).toBeGreaterThan(300)
  expect(engine.waits()).toBe(false)
  expect(figures()).toBe(before + 1)
  const first = canvas.toDataURL()
  // The clock moves on with each poll, so a figure that dances must at some point give another
  // image.
  await expect.poll(() => lit(robot) && canvas.toDataURL()).not.toBe(first)
  lit({ layers: [disc] })
  expect(figures()).toBe(before)
  expect(onStatus).not.toHaveBeenCalled()
})

test('a figure that cannot be shown says so once, and the other layers go on', async () => {
  // Only the first read of the status is answered with 404; the later cases get the real one.
  vi.spyOn(XMLHttpRequest.prototype, 'status', 'get').mockReturnValueOnce(404)
  for (const [model, message] of [
    ['/models/robot.glb', 'HTTP 404'],
    ['/icon.svg', '不是 GLB 文件'],
    ['http://192.168.1.1/x.glb', '不读取内网地址'],
  ]) {
    onStatus.mockClear()
    const viz = { layers: [{ type: '3d', model }, disc] }
    await expect.poll(() => lit(viz) && onStatus.mock.calls.length).toBe(1)
    // One more frame after the message: the disc is still there, and the check below finds no
    // second message.
    expect(lit(viz)).toBeGreaterThan(1000)
    expect(onStatus.mock.calls).toEqual([[`⚠ 3D 皮肤加载失败：${message}`]])
    expect(engine.waits()).toBe(false)
  }
  // The real method is kept for 2D, which the layers need to go on drawing; every other kind of
  // context is refused.
  const getContext = HTMLCanvasElement.prototype.getContext
  vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockImplementation(function (
    this: HTMLCanvasElement,
    kind: string,
  ) {
    return kind === '2d' ? (getContext.call(this, kind) as never) : null
  } as never)
  const viz = { layers: [{ type: '3d' }, disc] }
  onStatus.mockClear()
  await expect.poll(() => lit(viz) && onStatus.mock.calls.length).toBe(1)
  expect(onStatus).toHaveBeenCalledWith('⚠ 3D 皮肤加载失败：当前浏览器不支持 WebGL')
})

test('a graphics driver that starts anew empties every canvas, and no layer for long', async () => {
  // Collects the canvases that are created from here on. The target canvas was made earlier and
  // the white one comes from the unspied `make`, so neither is emptied below.
  const made: HTMLCanvasElement[] = []
  const make = document.createElement.bind(document)
  vi.spyOn(document, 'createElement').mockImplementation((name: string) => {
    const el = make(name)
    if (el instanceof HTMLCanvasElement) made.push(el)
    return el
  })
  const white = make('canvas') as HTMLCanvasElement
  white.getContext('2d')?.fillRect(0, 0, 300, 150)
  const viz = {
    layers: [
      { type: 'image', src: white.toDataURL(), base: { x: 0.2, w: 0.3, h: 0.3 } },
      { kind: 'ring', base: { x: 0.8, r: 0.2, width: 2, glow: 3, hue: 77 } },
    ],
  }
  lit(viz)
  await expect.poll(() => engine.waits()).toBe(false)
  const before = lit(viz)
  for (const one of made) {
    // Setting a canvas's width clears it, even when the number stays the same.
    one.width = Number(one.width) // blank
    one.dispatchEvent(new Event('contextrestored'))
  }
  expect(lit(viz)).toBe(before)
})
