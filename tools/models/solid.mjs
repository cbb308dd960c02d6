// Solids out of which the figures are put together. Each returns { pos, nrm, uv, idx }, its texture taken from one cell of
// the figure's picture.

/** The picture has 4 × 4 cells. Their edges are left out: a small picture of it mixes neighbours. */
const inCell = (cell, u, v) => {
  const inset = 0.03
  const at = (index, value) => (index + inset + (1 - 2 * inset) * value) / 4
  return [at(cell % 4, u), at(Math.floor(cell / 4), v)]
}

const unit = (v) => {
  const length = Math.hypot(...v) || 1
  return v.map((value) => value / length)
}
const minus = (a, b) => a.map((value, i) => value - b[i])
const cross = ([a, b, c], [d, e, f]) => [b * f - c * e, c * d - a * f, a * e - b * d]

/** Small things need fewer corners to look round. */
const columnsOf = (r) => (r > 0.2 ? 24 : r > 0.12 ? 18 : 12)
const stepsOf = (r) => (r > 0.2 ? 6 : r > 0.12 ? 4 : 3)

/** A box with round edges. `cells`: one for all sides, or [right, left, top, bottom, front, back]. */
export function box([w, h, d], round, cells) {
  const half = [w / 2, h / 2, d / 2]
  const r = Math.min(round, ...half)
  const solid = { pos: [], nrm: [], uv: [], idx: [] }
  const bend = r > 0.06 ? [1, Math.tan(Math.PI / 8), 0] : [1, 0]
  const lines = (half) => [
    ...bend.map((x) => -(half - r) - r * x),
    ...bend.toReversed().map((x) => half - r + r * x),
  ]
  for (let side = 0; side < 6; side++) {
    const axis = side >> 1
    const sign = side % 2 ? -1 : 1
    const [a, b] = [
      [2, 1],
      [0, 2],
      [0, 1],
    ][axis]
    const [us, vs] = [lines(half[a]), lines(half[b])]
    const first = solid.pos.length / 3
    for (const v of vs)
      for (const u of us) {
        const p = []
        p[axis] = sign * half[axis]
        p[a] = u
        p[b] = v
        const core = p.map((value, i) => Math.max(r - half[i], Math.min(half[i] - r, value)))
        const n = unit(minus(p, core))
        solid.pos.push(...core.map((value, i) => value + n[i] * r))
        solid.nrm.push(...n)
        // Seen from outside, left is left and up is up.
        const flip = axis === 0 ? -sign : axis === 2 ? sign : 1
        const up = axis === 1 ? -sign : 1
        solid.uv.push(
          ...inCell(cells[side] ?? cells, 0.5 + (flip * u) / (2 * half[a]), 0.5 - (up * v) / (2 * half[b])),
        )
      }
    const outward = cross(
      [0, 1, 2].map((i) => (i === a ? 1 : 0)),
      [0, 1, 2].map((i) => (i === b ? 1 : 0)),
    )[axis]
    weave(solid.idx, first, us.length, vs.length, outward * sign > 0)
  }
  return solid
}

function weave(idx, first, columns, rows, forward) {
  for (let row = 0; row + 1 < rows; row++)
    for (let column = 0; column + 1 < columns; column++) {
      const [a, b] = [first + row * columns + column, first + (row + 1) * columns + column]
      idx.push(...(forward ? [a, a + 1, b + 1, a, b + 1, b] : [a, b + 1, a + 1, a, b, b + 1]))
    }
}

/** A skin over points: `at(u, v)` for u and v from 0 to 1, closed around u. */
export const skin = (at, columns, rows, cell) => sheet(at, columns, rows, cell, true)

/** The same, open. */
export function sheet(at, columns, rows, cell, closed = false) {
  const grid = Array.from({ length: rows + 1 }, (_, row) =>
    Array.from({ length: columns + 1 }, (_, column) =>
      at((closed ? column % columns : column) / columns, row / rows),
    ),
  )
  const solid = { pos: [], nrm: [], uv: [], idx: [] }
  grid.forEach((points, row) => {
    points.forEach((point, column) => {
      solid.pos.push(...point)
      const next = closed ? points[(column + 1) % columns] : (points[column + 1] ?? point)
      const last = closed ? points[(column + columns - 1) % columns] : (points[column - 1] ?? point)
      const along = minus(next, last)
      const up = minus((grid[row + 1] ?? points)[column], (grid[row - 1] ?? points)[column])
      solid.nrm.push(...unit(cross(up, along)))
      solid.uv.push(...inCell(cell, column / columns, 1 - row / rows))
    })
  })
  weave(solid.idx, 0, columns + 1, rows + 1, false)
  return solid
}

/** Turned on a lathe around the y axis. The profile goes from the lower end to the upper one: [radius, height]. */
export const lathe = (profile, cell) =>
  skin(
    (u, v) => {
      const [r, y] = profile[Math.round(v * (profile.length - 1))]
      const [angle, radius] = [-2 * Math.PI * u, Math.max(r, 1e-4)]
      return [radius * Math.sin(angle), y, radius * Math.cos(angle)]
    },
    columnsOf(Math.max(...profile.map(([r]) => r))),
    profile.length - 1,
    cell,
  )

const arc = (r, from, to, steps, y = 0) =>
  Array.from({ length: steps + 1 }, (_, i) => {
    const angle = from + ((to - from) * i) / steps
    return [r * Math.cos(angle), y + r * Math.sin(angle)]
  })
export const ball = (r, cell) => lathe(arc(r, -Math.PI / 2, Math.PI / 2, 2 * stepsOf(r)), cell)
/** A limb with round ends, from its upper joint down; it may grow thinner or thicker. */
export const limb = (top, bottom, length, cell) =>
  lathe(
    [...arc(bottom, -Math.PI / 2, 0, stepsOf(bottom), -length), ...arc(top, 0, Math.PI / 2, stepsOf(top))],
    cell,
  )
/** A disc with round edges; its axis is y. */
export const disc = (r, height, cell, round = height / 3) =>
  lathe(
    [
      [0, -height / 2],
      [(r - round) * 0.99, -height / 2],
      ...arc(round, -Math.PI / 2, 0, 2, round - height / 2).map(([x, y]) => [r - round + x, y]),
      ...arc(round, 0, Math.PI / 2, 2, height / 2 - round).map(([x, y]) => [r - round + x, y]),
      [(r - round) * 0.99, height / 2],
      [0, height / 2],
    ],
    cell,
  )

// Turns, as quaternions

export const turn = (axis, angle) => {
  const q = [0, 0, 0, Math.cos(angle / 2)]
  q[axis] = Math.sin(angle / 2)
  return q
}
export const times = ([x, y, z, w], [a, b, c, d]) => [
  w * a + x * d + y * c - z * b,
  w * b - x * c + y * d + z * a,
  w * c + x * b - y * a + z * d,
  w * d - x * a - y * b - z * c,
]
export const back = ([x, y, z, w]) => [-x, -y, -z, w]
export const turned = (q, p) => times(times(q, [...p, 0]), back(q)).slice(0, 3)

/** Brings a solid to its place. */
export function put(solid, at = [0, 0, 0], q = [0, 0, 0, 1], scale = [1, 1, 1]) {
  const out = { ...solid, pos: [], nrm: [] }
  for (let i = 0; i < solid.pos.length; i += 3) {
    const p = turned(
      q,
      scale.map((s, k) => solid.pos[i + k] * s),
    )
    out.pos.push(...p.map((value, k) => value + at[k]))
    out.nrm.push(...turned(q, unit(scale.map((s, k) => solid.nrm[i + k] / s))))
  }
  return out
}
