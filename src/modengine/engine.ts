/*
 * Turns a scene, which is plain data of unknown quality, into drawing on a 2D canvas. `setViz`
 * picks the scene and starts loading its pictures; `frame` builds one `Frame` object and passes it
 * through all layers, where groups lead back into `_layer` for their children. That object also
 * carries the state of the open groups (depth, fade and share), so a group must put back what it
 * changed. Each layer is drawn between a save and a restore of the pen, and an error in it ends
 * there.
 */
import { clamp, isRecord } from '../core/text'
import { clamp01, type ModFrameSpec, num } from './bindings'
import { counts, covers, type Frame, type Layer, limits, prop } from './frame'
import { beginLight } from './light'
import { _drawM3DLayer, makeModelLayers } from './model_layer'
import { makePace } from './pace'
import { makePictures } from './pictures'
import { DEFAULT_VIZ, type VizDocument } from './scenes'
import { _drawShapeLayer } from './shapes'

// Draws a scene, once for each call. A layer that cannot be drawn is missing, and nothing else.

export const MAX_LAYERS = 24
/**
 * Groups inside one another; a fifth level draws nothing.
 */
const MAX_OPEN = 4
const MAX_COPIES = 24
/** Fainter is not seen. */
const FAINT = 0.004
const TURN = 2 * Math.PI

export interface ModEngineInstance {
  /** Chooses the scene. The same object again changes nothing. */
  setViz(viz?: unknown): void
  frame(nowMs: number, spec: ModFrameSpec): void
  /** Pictures or figures of the scene are still on their way. */
  waits(): boolean
  setTarget(canvas: HTMLCanvasElement | null): void
}

/**
 * Anything that is not a scene or group with a list counts as empty, and layers past the 24th are
 * dropped.
 */
const layersOf = (viz: unknown): readonly unknown[] =>
  isRecord(viz) && Array.isArray(viz.layers) ? viz.layers.slice(0, MAX_LAYERS) : []

export function create(
  canvas: HTMLCanvasElement,
  options: { onStatus?: (text: string) => void } = {},
): ModEngineInstance {
  const { onStatus } = options
  const models = makeModelLayers(typeof onStatus === 'function' ? onStatus : () => {})
  let pen = canvas.getContext('2d')
  let scene: VizDocument | null = null
  let layers: readonly unknown[] = []
  let last: unknown = create // no scene is equal to it
  let pictures = makePictures()
  const pace = makePace(models)
  document.addEventListener('visibilitychange', pace.lookAnew)

  function setViz(viz?: unknown) {
    if (viz === last) return
    last = viz
    scene = layersOf(viz).length ? (viz as VizDocument) : DEFAULT_VIZ
    layers = layersOf(scene)
    // The old scene's figures and pictures go before the new ones are asked for, so `waits` no
    // longer hears of them.
    models._disposeM3D()
    pictures = makePictures()
    pace.reset()
    // Asked for ahead of the first frame, so `waits` knows of them at once. Pictures inside groups
    // are first asked for when they are drawn.
    for (const layer of layers) if (isRecord(layer) && layer.type === 'image') pictures(layer.src)
  }

  function frame(nowMs: number, spec: ModFrameSpec) {
    if (!scene) setViz()
    if (!pen) throw new Error('no 2D context')
    const W = num(spec?.W, pen.canvas.clientWidth || 1)
    const H = num(spec?.H, pen.canvas.clientHeight || 1)
    if (W <= 0 || H <= 0) return
    // The length of the transformed x unit: a pen scaled by 2 gives 2, also when it is rotated.
    const { a, b } = pen.getTransform()
    const now: Frame = {
      ...limits(pace.step(nowMs)),
      ...{ pen, W, H, spec, pictures, models },
      ...{ S: Math.min(W, H), scale: Math.hypot(a, b), now: nowMs, open: 0, fade: 1, share: 1 },
    }
    beginLight()
    pen.save()
    if (Array.isArray(scene?.clear)) {
      const [colour, alpha] = scene.clear
      pen.globalCompositeOperation = 'source-over'
      pen.globalAlpha = clamp01(num(alpha, 0.16))
      // The canvas ignores a colour it cannot read, so black set first is what remains then. With
      // an alpha below 1 the earlier frames shine through and fade step by step.
      pen.fillStyle = '#000'
      if (colour) pen.fillStyle = String(colour)
      pen.fillRect(0, 0, W, H)
    }
    layers.forEach((layer, i) => {
      _layer(now, layer, i)
    })
    pen.restore()
    pen.globalCompositeOperation = 'source-over'
    pen.globalAlpha = 1
    pen.shadowBlur = 0
    pen.shadowColor = 'transparent'
  }

  function setTarget(next: HTMLCanvasElement | null) {
    if (!next || next === pen?.canvas) return
    try {
      // A canvas that gives no 2D context leaves the old target in use.
      pen = next.getContext('2d') ?? pen
    } catch {}
  }

  return { setViz, frame, setTarget, waits: () => pictures.areComing() || models.areComing() }
}

/** `placed`: a group has brought the pen to the layer's place already. */
function _layer(frame: Frame, layer: unknown, index: number, placed = false) {
  if (!isRecord(layer) || layer.enabled === false || !counts(frame)) return
  const { pen } = frame
  const alpha = clamp01(prop(frame, layer, 'alpha', 1))
  if (alpha <= FAINT) return
  pen.save()
  try {
    if (!placed) {
      // On the surface, x and y are shares of its width and height; in a group both are measured
      // by the short side, from the group's middle. On 200 by 100, an x of 0.2 means 40 pixels at
      // the top level and 20 in a group.
      const [w, h] = frame.open ? [frame.S, frame.S] : [frame.W, frame.H]
      pen.translate(prop(frame, layer, 'x', 0.5) * w, prop(frame, layer, 'y', 0.5) * h)
    }
    pen.rotate((prop(frame, layer, 'rot', 0) * TURN) / 360)
    // A name that the browser does not know, changes nothing: at the top, the layer is then drawn normally.
    const usual = layer.type === '3d' ? 'source-over' : 'lighter'
    pen.globalCompositeOperation = String(layer.blend || usual) as GlobalCompositeOperation
    // Setting the alpha replaces the old one, so the fade of the open groups is multiplied in: 0.5
    // within 0.5 gives 0.25.
    pen.globalAlpha = alpha * frame.fade
    if (layer.type === 'group') _drawGroupLayer(frame, layer, alpha)
    else if (layer.type === 'image') _drawImageLayer(frame, layer)
    else if (layer.type === '3d') _drawM3DLayer(frame, layer, index)
    else _drawShapeLayer(frame, layer)
  } catch {
    // In a scene anything may stand.
  } finally {
    pen.restore()
  }
}

function _drawImageLayer(frame: Frame, layer: Layer) {
  const w = prop(frame, layer, 'w', 0.5) * frame.S
  // Without a height of its own the picture takes the fixed width and is square.
  const h = prop(frame, layer, 'h', num((layer.base as Layer | undefined)?.w, 0.5)) * frame.S
  if (w <= 0 || h <= 0) return
  const picture = frame.pictures(layer.src)
  if (picture && covers(frame, w, h)) frame.pen.drawImage(picture, -w / 2, -h / 2, w, h)
}

function _drawGroupLayer(frame: Frame, layer: Layer, alpha: number) {
  if (frame.open >= MAX_OPEN) return
  const { pen, S, fade, share } = frame
  // `mirror` stands on the layer itself and not in its `base`, so a small layer is made up for
  // `prop` to find both it and its binding.
  const wanted = prop(frame, { bind: layer.bind, base: { mirror: layer.mirror } }, 'mirror', 0)
  const wedges = clamp(Math.round(wanted), 0, MAX_COPIES)
  const children = layersOf(layer)
  frame.open++
  frame.fade *= alpha
  // The copies divide among them what the group was allotted: with 6 wedges each gets a sixth.
  if (wedges) frame.share /= wedges
  try {
    for (let i = 0; i < Math.max(1, wedges) && counts(frame); i++) {
      pen.save()
      if (wedges) {
        pen.rotate((TURN * i) / wedges)
        pen.beginPath()
        // Starting at the centre makes the arc a wedge; for 6 copies it reaches 30 degrees to
        // either side. A single copy is a full circle and needs no corner there.
        if (wedges > 1) pen.moveTo(0, 0)
        pen.arc(0, 0, 1.1 * S, -TURN / 2 / wedges, TURN / 2 / wedges)
        pen.clip()
      }
      children.forEach((child, index) => {
        if (isRecord(layer.polar) && isRecord(child)) drawPolar(frame, layer.polar, child, index)
        else _layer(frame, child, index)
      })
      pen.restore()
    }
  } finally {
    // Put back even after an error, since the layers that follow use the same frame.
    frame.open--
    frame.fade = fade
    frame.share = share
  }
}

function drawPolar(frame: Frame, polar: Layer, child: Layer, index: number) {
  const { pen, S } = frame
  const [r0, r1] = [num(polar.r0, 0), num(polar.r1, 0.5)]
  pen.save()
  // x is a share of a full turn, clockwise from the top, and y the way from `r0` to `r1`. With the
  // default radii, x 0.25 and y 0.5 lie to the right of the middle, a quarter of the short side
  // away.
  pen.rotate(clamp01(prop(frame, child, 'x', 0)) * TURN)
  pen.translate(0, -(r0 + clamp01(prop(frame, child, 'y', 0)) * (r1 - r0)) * S)
  // The place is used up by now; without the last argument `_layer` would move by x and y a second
  // time.
  _layer(frame, child, index, true)
  pen.restore()
}
