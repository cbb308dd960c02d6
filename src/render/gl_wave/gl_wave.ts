import { features } from '../../audio/features'
import { _autoSpecClosed, _spectrumOn } from '../../audio/spectrum_mode'
import { event } from '../../core/events'
import { hooks } from '../../core/hooks'
import { foreground, H, W } from '../../core/layout/layout'
import { pageShown } from '../../core/page_life'
import { idle } from '../../core/pauses'
import { _LITE_GFX } from '../../core/platform/platform'
import { _runLog } from '../../core/runlog/runlog'
import { setStatus } from '../../core/status/status'
import { draggingLyrics } from '../../lyrics/drag_seek/drag_seek'
import { _specCfg, setSpec } from '../../spectrum/config'
import { _camZ } from '../beat_camera'
import { ctx, dt, t } from '../frame'
import { hueBase } from '../palette'
import { bandLine, GLOW_WIDTH, lineBefore, mirrorBands, mirrorGlow, POINTS, rises } from '../shapes/mirror'
import { _fxResize, contextOf, type Gpu, makeGpu, type Target } from './gpu'
import { type Line, makeLine, setLine } from './lines'
import { lookAnew, tooSlow } from './pace'
import { _fxRibbon, type Place, ribbons } from './ribbons'

// The mirror wave, drawn by the graphics processor on a canvas of its own. Whenever that is not possible, the canvas
// hides, and the same frame is drawn in 2D:
//
//   not built ──first frame──► works ◄──restored, or switched off and on──┐
//        └────────no WebGL───────┴──context lost, a frame failed──► dead ─┘

/** What is left of the glow after a sixtieth of a second. */
const TRAIL = 0.84
/** Frames after which nothing of it is left. */
const FADED = 60
/** How bright the glow of a wave that stands still is. */
const STEADY = 2
/** The width of two blurs, one after the other, in pixels of the glow: a single wide one would leave steps. */
const BLURS = [1, 2.2] as const

let gpu: Gpu | null = null
let dead = false
/** Frames since a line was drawn last. Before a song sounds, none is: the first frames take long. */
let dark = FADED
const lines = [makeLine(0), makeLine(1), makeLine(2)]
const glow = ribbons()
const ys = new Float32Array(POINTS)
const from = new Float32Array(POINTS)
const floor = new Float32Array(POINTS)
const place: Place = { left: 0, right: 0, zoom: 1 }

const layer = () => document.getElementById('specFx') as HTMLCanvasElement | null

/** A spectrum mod may have stored the choice as text. */
export const _specGpuOn = () => String(_specCfg.gpu) !== 'false'
/** The layer can draw the shape that is chosen. A broadcast copies the page's canvases, and this one cannot be read
 *  between two frames. */
const _fxUsable = () =>
  !dead && !_LITE_GFX && _specGpuOn() && _specCfg.shape === 'mirror' && !!foreground && !hooks.liveCapture?.()
/** The layer takes the next frame: no 2D glow is needed. */
export const _fxWillDraw = () => _spectrumOn && _fxUsable() && !draggingLyrics()

let shown = false
function show(on: boolean) {
  if (shown === on) return
  shown = on
  const canvas = layer()
  if (canvas) canvas.style.display = on ? 'block' : 'none'
  lookAnew()
}

/** Draws the frame, or tells that it must be drawn in 2D. */
export function _fxDrawFrame() {
  // The shape is wanted on another surface; the picture itself stays as it is.
  if (ctx !== foreground?.ctx) return false
  if (!_fxWillDraw()) {
    show(false)
    return false
  }
  try {
    const ready = _fxInit()
    if (!ready) return false
    if (ready.gl.isContextLost()) throw new Error('context lost')
    // In silence, the page may draw as seldom as it likes.
    if (features.level < 0.004) lookAnew()
    else if (tooSlow()) throw new Error('too slow')
    _fxResize(ready)
    buildLines()
    dark = glow.end ? 0 : dark + 1
    if (dark < FADED) paint(ready)
    show(dark < FADED)
    return true
  } catch (error) {
    die(error)
    return false
  }
}

function die(why: unknown) {
  if (!dead) _runLog('gpu', String(why))
  dead = true
  gpu = null
  show(false)
  _renderSpecGpuBtn()
}

const START_MS = 1500
/** A page that draws is hardly ever idle on a slow device. */
const IDLE_MS = 2500

/** Making it ready takes up to a second, which must not lie between a tap and the sound. */
export function startGlWave() {
  pageShown.on(lookAnew)
  const canvas = layer()
  canvas?.addEventListener('webglcontextlost', (e) => {
    e.preventDefault() // else it never comes back
    die('context lost')
  })
  canvas?.addEventListener('webglcontextrestored', () => {
    rebuild()
    _renderSpecGpuBtn()
  })
  setTimeout(prepare, START_MS)
}

async function prepare() {
  const steps = [() => contextOf(layer()), _fxInit, () => gpu && drawUnseen(gpu)]
  for (const step of steps) {
    await idle(IDLE_MS) // a touch in between is answered at once
    if (shown || !_fxUsable() || _autoSpecClosed) return
    step()
  }
}

/** Drivers finish a program only when it draws for the first time. */
function drawUnseen(to: Gpu) {
  _fxResize(to)
  place.right = W
  _fxRibbon(glow, ys, ys, place, 1, 1, 0, 0, 0)
  for (const line of lines) setLine(line, ys, place, 1, 0, 0, 0)
  paint(to)
}

/** The graphics processor, made ready once; null where there is none. */
function _fxInit() {
  const canvas = layer()
  if (gpu || dead || !canvas) return gpu
  try {
    gpu = makeGpu(canvas)
  } catch (error) {
    die(error)
  }
  return gpu
}
function rebuild() {
  dead = false
  gpu = null
  return _fxInit()
}

function buildLines() {
  glow.end = 0
  place.left = W * _specCfg.marginX
  place.right = W - place.left
  place.zoom = _camZ
  const middle = H * _specCfg.centerY
  const base = hueBase() + 30 * t
  mirrorBands().forEach((band, i) => {
    const line = lines[i] as Line
    line.stretches = 0
    if (!rises(band)) return
    const { width, span, light } = band
    const hue = base + band.hue
    const rise = bandLine(band)
    setLine(line, rise, place, width, hue, span, light)
    const before = lineBefore(band, rise)
    for (let i = 0; i < POINTS; i++) {
      ys[i] = middle - (rise[i] as number)
      from[i] = middle - (before[i] as number)
    }
    // A faint light fills the wave.
    _fxRibbon(glow, ys, floor.fill(middle), place, 0, 0, hue, span, 0.2 * light)
    _fxRibbon(glow, ys, from, place, GLOW_WIDTH * width, 2, hue, span, 0.6 * light)
  })
}

function paint(to: Gpu) {
  const { gl, canvas, width, height } = to
  const [before, now, fresh, spare] = to.targets as [Target, Target, Target, Target]
  const [narrow, wide] = BLURS
  const middle = (1 - 2 * _specCfg.centerY) * place.zoom

  gl.viewport(0, 0, width, height)
  to.onto(fresh)
  gl.clear(gl.COLOR_BUFFER_BIT)
  to.blend(gl.ONE_MINUS_SRC_ALPHA)
  if (glow.end) to.glow(glow, middle, 4)
  to.blend()
  to.onto(spare)
  to.blur(fresh, narrow / width, 0)
  to.onto(fresh)
  to.blur(spare, 0, narrow / height)
  to.onto(spare)
  to.blur(fresh, wide / width, 0)

  to.onto(now)
  // Where fewer frames are drawn, each takes and gives more.
  const kept = TRAIL ** (60 * dt)
  to.copy(before, kept)
  to.blend(gl.ONE)
  to.blur(spare, 0, wide / height, STEADY * (1 - kept))

  gl.viewport(0, 0, canvas.width, canvas.height)
  to.onto(null)
  to.blend()
  to.show(now, mirrorGlow())
  // Where lines cross they cover one another: added up, the middle would be white.
  to.blend(gl.ONE_MINUS_SRC_ALPHA)
  to.lines(lines, place, middle, 0.45 * mirrorGlow())
  to.targets = [now, before, fresh, spare]
}

/** Another way of drawing was chosen or had to be taken: whoever shows it paints it. */
export const _renderSpecGpuBtn = event('_renderSpecGpuBtn')

export function _specGpuSet(on: boolean, silent = false) {
  if (on === _specGpuOn()) return true
  const works = !on || !!(dead || !gpu ? rebuild() : gpu)
  setSpec({ gpu: on && works })
  if (!on) show(false)
  _renderSpecGpuBtn()
  if (silent) return works
  if (!works) setStatus('⚠️ 本机显卡不可用，已用 2D 兼容渲染')
  else setStatus(on ? '⚡ 已切到 GPU 渲染（更省电、线条更顺）' : '🎨 已切到 2D 兼容渲染（更稳，线条略钝）')
  return works
}

/** How it is drawn now, in words. */
export const gpuState = () =>
  !_specGpuOn()
    ? '2D · 兼容'
    : hooks.liveCapture?.()
      ? '直播中 · 自动 2D'
      : dead
        ? '已回退 · 2D'
        : 'GPU · 省电'

export function gpuHint() {
  const on = _specGpuOn()
  const hints = [
    on
      ? '开：显卡渲染音浪，省电、线条更顺滑；弱显卡/画面花屏时关掉改用 2D'
      : '关：2D 兼容渲染（老设备最稳）；点一下改回 GPU 省电渲染',
  ]
  if (_specCfg.shape !== 'mirror')
    hints.push('当前波形形态（柱状/环形/自定义）只能走 2D，切回镜像波形后 GPU 才生效')
  if (on && dead) hints.push('显卡上下文已丢失，已自动用 2D；把本开关关掉再打开即可重试')
  return [...hints, '手机直播期间自动切 2D'].join('。')
}
