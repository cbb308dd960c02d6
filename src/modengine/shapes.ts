import { clamp, hsl, isRecord } from '../core/text'
import { _srcVal, clamp01, num } from './bindings'
import { counts, covers, type Frame, type Layer, prop } from './frame'
import { glowAround } from './light'

const TURN = 2 * Math.PI
const MAX_DOTS = 48
/** A path of more points is not drawn to its end in any frame. */
const MAX_POINTS = 4000
/** No name of a colour is longer. */
const COLOUR = 60

const degrees = (hue: number, light = 60) => hsl(Math.round(hue), 100, light)
/** Glows come in fewer colours: each is an image. */
const softColour = (hue: number, light = 60) =>
  degrees(Math.round(hue / 10) * 10, Math.round(light / 10) * 10)

const corners = (value: unknown, otherwise: number) => clamp(Math.trunc(num(value, otherwise)), 3, 24)

export function _drawShapeLayer(frame: Frame, layer: Layer) {
  const { pen, S } = frame
  const base = isRecord(layer.base) ? layer.base : {}
  const r = prop(frame, layer, 'r', 0.2) * S
  const width = Math.max(0.5, prop(frame, layer, 'width', 3, 'lw'))
  const hue = prop(frame, layer, 'hue', 200)
  pen.fillStyle = degrees(hue)
  const plain = pen.fillStyle
  // What is no colour changes nothing.
  if (typeof layer.color === 'string' && layer.color.length < COLOUR) pen.fillStyle = layer.color
  const colour = pen.fillStyle
  const blur = (Math.max(0, num(base.glow, 0)) * S) / 18
  pen.strokeStyle = colour
  pen.lineWidth = width

  /** The shape's own shadow, for what is not round. */
  const shadow = () => {
    if (!blur || frame.shadows < 1 || !covers(frame, frame.W, frame.H)) return
    frame.shadows--
    pen.shadowBlur = Math.min(blur, S) * frame.scale
    pen.shadowColor = colour
  }
  const glow = (radius: number, line = 0) => {
    if (blur && covers(frame, 2 * (radius + blur), 2 * (radius + blur)))
      glowAround(frame, 0, 0, radius, blur, colour === plain ? softColour(hue) : colour, line)
  }

  if (layer.kind === 'path') {
    shadow()
    _drawPathLayer(frame, layer, hue, width)
  } else if (layer.kind === 'ring') {
    const radius = Math.max(0.5, r)
    if (!covers(frame, TURN * radius, width)) return
    glow(radius, width)
    pen.beginPath()
    pen.arc(0, 0, radius, 0, TURN)
    pen.stroke()
  } else if (layer.kind === 'line') {
    const length = Math.max(1, prop(frame, layer, 'len', 0.2) * S)
    if (!covers(frame, length, width)) return
    shadow()
    pen.beginPath()
    pen.moveTo(0, 0)
    pen.lineTo(0, -length)
    pen.stroke()
  } else {
    if (!covers(frame, 2 * r, 2 * r)) return
    pen.beginPath()
    if (_shapePath(pen, layer.kind, r, base)) shadow()
    else glow(Math.max(0.5, r))
    pen.fill()
  }
}

/** Adds a filled kind to the path. False: it is a disc. */
function _shapePath(pen: CanvasRenderingContext2D, kind: unknown, r: number, base: Layer) {
  const around = (count: number, radius: (i: number) => number) => {
    for (let i = 0; i < count; i++) {
      const angle = (TURN * i) / count - TURN / 4
      pen.lineTo(radius(i) * Math.cos(angle), radius(i) * Math.sin(angle))
    }
    pen.closePath()
  }
  if (kind === 'rect') pen.rect(-r, -r, 2 * r, 2 * r)
  else if (kind === 'poly') around(corners(base.sides, 6), () => r)
  else if (kind === 'star') {
    const inner = r * num(base.inner, 0.5)
    around(2 * corners(base.sides, 5), (i) => (i % 2 ? inner : r))
  } else {
    pen.arc(0, 0, Math.max(0.5, r), 0, TURN)
    return false
  }
  return true
}

// Paths

interface Path {
  /** x, y, x, y … */
  points: readonly number[]
  /** How far from the start each point lies, along the path. */
  at: readonly number[]
}
/** They stand in the scene and never change. */
const paths = new WeakMap<Layer, Path>()

function pathOf(layer: Layer) {
  let path = paths.get(layer)
  if (!path) {
    const points = _pathPts(layer.points == null || layer.points === '' ? layer.path : layer.points)
    path = { points, at: _pathSegs(points) }
    paths.set(layer, path)
  }
  return path
}

function _pathPts(from: unknown) {
  const points: number[] = []
  if (typeof from === 'string') {
    const number = /-?\d+(?:\.\d+)?/g
    for (let m = number.exec(from); m && points.length < 2 * MAX_POINTS; m = number.exec(from))
      points.push(Number(m[0]))
    if (points.length % 2) points.pop()
  } else if (Array.isArray(from)) {
    for (const point of from) {
      if (points.length >= 2 * MAX_POINTS) break
      if (Array.isArray(point) && point.length >= 2) points.push(num(point[0], 0), num(point[1], 0))
    }
  }
  return points
}

function _pathSegs(points: readonly number[]) {
  const at = [0]
  for (let i = 2; i < points.length; i += 2) {
    const [x, y] = [points[i - 2] as number, points[i - 1] as number]
    at.push(
      (at[at.length - 1] as number) + Math.hypot((points[i] as number) - x, (points[i + 1] as number) - y),
    )
  }
  return at
}

/** The place that far along the path. */
function _pathPointAt({ points, at }: Path, distance: number): [x: number, y: number] {
  const found = at.findIndex((end, i) => i > 0 && end >= distance)
  const i = found < 0 ? at.length - 1 : found
  const [start, end] = [at[i - 1] as number, at[i] as number]
  const share = end > start ? Math.min(1, (distance - start) / (end - start)) : 0
  const between = (k: number) => {
    const from = points[2 * i - 2 + k] as number
    return from + ((points[2 * i + k] as number) - from) * share
  }
  return [between(0), between(1)]
}

function _drawPathLayer(frame: Frame, layer: Layer, hue: number, width: number) {
  const { pen, S } = frame
  const path = pathOf(layer)
  const { points, at } = path
  const count = Math.min(points.length / 2, Math.floor(frame.things))
  if (count < 2) return
  counts(frame, count)
  const given = num((layer.base as Layer | undefined)?.scale, 0.33)
  const scale = (given > 0 ? given : 0.33) * S
  const total = at[at.length - 1] as number
  if (!covers(frame, total * scale, width)) return
  pen.lineJoin = pen.lineCap = 'round'
  pen.beginPath()
  for (let i = 0; i < 2 * count; i += 2)
    pen.lineTo((points[i] as number) * scale, (points[i + 1] as number) * scale)
  if (layer.close) pen.closePath()
  pen.stroke()
  pen.shadowBlur = 0
  if (isRecord(layer.walk) && total > 0) drawDots(frame, layer.walk, path, total, scale, hue, layer)
}

/** They run along the path at an even speed, and a loud sound pushes them ahead. */
function drawDots(
  frame: Frame,
  walk: Layer,
  path: Path,
  total: number,
  scale: number,
  hue: number,
  layer: Layer,
) {
  const n = Math.min(MAX_DOTS, Math.trunc(num(walk.n, 0)))
  const loud = clamp01(_srcVal(frame.spec, walk.band ? { band: walk.band } : walk.src || 'bass'))
  const passed = (frame.now / 1000) * num(walk.speed, 0.08) + loud * num(walk.spread, 0.3)
  const r = Math.max(0.8, num(walk.size, 0.02) * frame.S * (0.6 + 0.8 * loud) * 0.6)
  const hue2 = num((layer.base as Layer | undefined)?.hue2, 0)
  const light = Math.round(45 + 50 * loud)
  for (let q = 0; q < n; q++) {
    if (!counts(frame) || !covers(frame, 8 * r, 8 * r)) return
    const laps = q / n + passed
    const t = laps - Math.floor(laps)
    const [x, y] = _pathPointAt(path, t * total)
    const dotHue = hue + (hue2 ? hue2 * t : (q * 360) / n)
    glowAround(frame, x * scale, y * scale, r, 3 * r, softColour(dotHue, light))
    frame.pen.fillStyle = degrees(dotHue, light)
    frame.pen.beginPath()
    frame.pen.arc(x * scale, y * scale, r, 0, TURN)
    frame.pen.fill()
  }
}
