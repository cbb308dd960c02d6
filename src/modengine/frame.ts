import { _bindVal, type ModFrameSpec, num } from './bindings'
import type { ModelLayers } from './model_layer'
import type { Pictures } from './pictures'

// What is known while a scene is drawn, and how much of it may be. A scene is a stranger's: groups within groups multiply,
// and the sum must leave the page its time. No scene that is pleasant to look at comes near these limits.

/** Layers, copies of groups, points of paths and walking dots, in one frame. */
const THINGS = 4000
/** The browser blurs each shadow anew. */
const SHADOWS = 20
/** How often the whole surface may be painted over. */
const SURFACES = 40

export type Layer = Readonly<Record<string, unknown>>

export interface Frame {
  pen: CanvasRenderingContext2D
  /** The surface in layout pixels, and its shorter side. */
  W: number
  H: number
  S: number
  /** Device pixels for a layout pixel. */
  scale: number
  now: number
  spec: ModFrameSpec
  pictures: Pictures
  models: ModelLayers
  /** What is left of the limits above. */
  things: number
  shadows: number
  surfaces: number
  /** The groups that are open now: how many, what they leave of the opacity, and of the surface. */
  open: number
  fade: number
  share: number
}

/** `ease`: below 1 where the limits turned out too high for the device. */
export const limits = (ease: number) => ({
  things: THINGS * ease,
  shadows: SHADOWS * ease,
  surfaces: SURFACES * ease,
})

/** Takes one thing, or more, from what is left. False: it is left out. */
export function counts(frame: Frame, things = 1) {
  frame.things -= things
  return frame.things >= 0
}

/** The same for what a thing of that size covers. */
export function covers(frame: Frame, w: number, h: number) {
  frame.surfaces -= Math.min(1, Math.abs(w * h) / (frame.W * frame.H)) * frame.share
  return frame.surfaces >= 0
}

/** A layer's property now: fixed, or bound to the music. */
export function prop(frame: Frame, layer: Layer, key: string, otherwise: number, bindKey = key) {
  const base = layer.base as Layer | undefined
  const bind = layer.bind as Layer | undefined
  const own = num(base?.[key], otherwise)
  return bind?.[bindKey] === undefined ? own : _bindVal(bind[bindKey], frame.spec, own)
}
