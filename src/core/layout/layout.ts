import { event } from '../events'
import { _isRot90, isLandscape, screenSize } from '../page'
import { _isIOS, _LITE_GFX, _TOUCH_DEV, isStandalone } from '../platform/platform'
import { _runLog } from '../runlog/runlog'

// The geometry of everything that is drawn: a stack of full-screen surfaces, the glow buffer, and the strip that
// previews the picture above an open sheet. `resize` computes all of it. Assigning a bitmap's size blanks it for a
// frame, even when it is the same, so each is assigned only when it differs.

/** Share of the screen's height that a strip takes. */
const STRIP = 0.34
/** Pixels of the glow buffer for one of the screen, along each side: so few that what is drawn there melts. */
export const GLOW = 1 / 8

interface Surface {
  canvas: HTMLCanvasElement
  ctx: CanvasRenderingContext2D
}

/** Size of the main surfaces in layout pixels, and the device pixels used for each. */
export let W = 0
export let H = 0
export let DPR = 1
/** Height of the main surfaces: when the picture stands in a strip, it takes their upper part. So nothing that was made
 *  for them is made anew. */
export let tall = 0
/** The same for the strip preview. */
export const band = { w: 0, h: 0, dpr: 1, shown: false, fresh: true }

/** Star layer and foreground; the last may be missing in a reduced page. */
export let stars: Surface
export let foreground: Surface | null = null
/** Off the screen: the foreground's glow, and the trail behind the strip preview. */
export let glow: Surface
export let strip: Surface | null = null
export let stripTrail: Surface

/** The surfaces were laid out anew. `resized`: their bitmaps were blanked. */
export const laidOut = event<{ resized: boolean }>('laidOut')

const wants = { specStrip: false, lvStrip: false, setStrip: false, band: false }

const surface = (canvas: HTMLCanvasElement): Surface => ({
  canvas,
  ctx: canvas.getContext('2d') as CanvasRenderingContext2D,
})
const found = (id: string) => {
  const canvas = document.getElementById(id) as HTMLCanvasElement | null
  return canvas && surface(canvas)
}

export function startLayout() {
  stars = found('c') as Surface
  foreground = found('flu')
  strip = found('setStrip')
  glow = surface(document.createElement('canvas'))
  stripTrail = surface(document.createElement('canvas'))
  addEventListener('resize', resize)
  // Some phones report the old size until the turn has ended.
  addEventListener('orientationchange', () => setTimeout(resize, 200))
  followDisplay()
}

/** A window may keep its size when it moves to a display with finer pixels: Firefox then tells of no resize. */
function followDisplay() {
  resize()
  // Safari has that method since its version 14.
  matchMedia(`(resolution: ${devicePixelRatio}dppx)`).addEventListener?.('change', followDisplay, {
    once: true,
  })
}

/** Gives a surface its bitmap. Tells whether that is new. Its scale comes with what is drawn: browsers make a bitmap when
 *  it is first used, and that takes long. */
export function fit({ canvas }: Pick<Surface, 'canvas'>, w: number, h: number, scale: number) {
  const [width, height] = [Math.max(1, Math.round(w * scale)), Math.max(1, Math.round(h * scale))]
  const changed = canvas.width !== width || canvas.height !== height
  if (changed) Object.assign(canvas, { width, height })
  canvas.style.width = `${w}px`
  canvas.style.height = `${h}px`
  return changed
}

/** iPhones name the screen's sides as it stands upright, however it is held. */
const screenHeight = () => {
  const { width, height } = screen
  return isLandscape() ? Math.min(width, height) : Math.max(width, height)
}

const stripHeight = () => Math.max(1, Math.round(innerHeight * STRIP))
const upright = () => !_isRot90() && !isLandscape()
/** The main picture itself stands in the strip. */
export const inStrip = () => (wants.specStrip || wants.lvStrip) && upright()

export function resize() {
  const small = inStrip()
  const homeScreen = _isIOS && isStandalone && !_isRot90()
  const probe = Math.round(document.getElementById('vphProbe')?.getBoundingClientRect().height ?? 0)
  const page = screenSize()
  W = page.w
  tall = _isRot90() ? page.h : Math.max(page.h, probe, homeScreen ? screenHeight() : 0)
  H = small ? stripHeight() : tall
  // An iPhone's home-screen page reaches the screen's lower edge only when the root is as tall as the screen.
  document.documentElement.style.height = homeScreen ? `${Math.max(tall, screenHeight())}px` : ''

  const budget = _LITE_GFX ? 1_400_000 : 2_200_000
  const cap = Math.min(_LITE_GFX ? 1.25 : _TOUCH_DEV ? 2 : 2.5, Math.sqrt(budget / (W * tall)))
  DPR = Math.max(1, Math.min(devicePixelRatio || 1, cap))

  const resized = fit(stars, W, tall, DPR)
  if (foreground) fit(foreground, W, tall, DPR)
  fit(glow, W, H, DPR * GLOW)
  _sizeBandCanvas()
  _rotUiFix()
  _applyPanelTop() // last: the whole page is styled anew, and everything above asks for sizes
  laidOut({ resized })
  noteLater()
}

/** The sheets' common upper edge, and whether the strip preview shows. Cheap: it touches no surface. */
function _applyPanelTop() {
  const root = document.documentElement
  band.shown = wants.band && upright()
  root.classList.toggle('zv-set-strip', band.shown)
  // One pixel of overlap hides the seam.
  if (inStrip() || band.shown) root.style.setProperty('--panel-top', `${Math.max(0, stripHeight() - 1)}px`)
  else root.style.removeProperty('--panel-top')
}

function _sizeBandCanvas() {
  // A surface that nobody looks at is not worth its memory.
  if (!strip || !wants.band) return
  band.w = Math.max(1, innerWidth || W)
  band.h = stripHeight()
  band.dpr = DPR
  fit(strip, band.w, band.h, DPR)
  if (fit(stripTrail, band.w, band.h, DPR)) band.fresh = true
}

/** Under forced landscape the body takes the turned size, and what is fixed to the screen's corners moves into it. */
function _rotUiFix() {
  const turned = _isRot90()
  document.body.style.width = turned ? `${W}px` : ''
  document.body.style.height = turned ? `${H}px` : ''
  const mobile =
    innerWidth <= 820 || (matchMedia('(pointer: coarse)').matches && isLandscape() && innerHeight <= 520)
  for (const id of ['ui', 'nowPlaying']) {
    const el = document.getElementById(id)
    if (el) el.style.position = turned && mobile ? 'absolute' : ''
  }
}

function setMainStrip(which: 'specStrip' | 'lvStrip', name: string, on: boolean) {
  if (wants[which] === on) return
  wants[which] = on
  resize()
  document.documentElement.classList.toggle(name, on)
}
/** The spectrum console, and the lyric lock editor, ask for the main picture as a strip. */
export const _setSpecStrip = (on: boolean) => setMainStrip('specStrip', 'zv-spec-strip', on)
export const _setLvStrip = (on: boolean) => setMainStrip('lvStrip', 'zv-lv-strip', on)

/** A sheet opens or closes; `withBand` asks for the preview above it. Never resizes the picture. */
export function _setSetStrip(on: boolean, withBand: boolean) {
  const preview = on && withBand
  if (wants.setStrip === on && wants.band === preview) return
  wants.setStrip = on
  wants.band = preview
  _applyPanelTop()
  _sizeBandCanvas()
}

let noteTimer = 0
/** Wrong sizes are the commonest complaint from phones: the log holds what they were. */
function noteLater() {
  clearTimeout(noteTimer)
  noteTimer = window.setTimeout(() => {
    const bit = (on: boolean) => (on ? 1 : 0)
    const top = Math.round(stars.canvas.getBoundingClientRect().top)
    const probe = Math.round(document.getElementById('vphProbe')?.getBoundingClientRect().height ?? 0)
    _runLog(
      'vpdiag3',
      `H=${H} W=${W} ih=${innerHeight} sh=${screen.height} prH=${probe} ios=${bit(_isIOS && isStandalone)} ` +
        `rot=${bit(_isRot90())} spec=${bit(wants.specStrip)} lv=${bit(wants.lvStrip)} set=${bit(wants.setStrip)} ` +
        `cvT=${top} vvOff=${Math.round(visualViewport?.offsetTop ?? 0)}`,
    )
  }, 1200)
}
