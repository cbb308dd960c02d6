// A low sports car, its front towards +z. A unit is a metre.
import { box, disc, put, sheet, skin, turn } from './solid.mjs'

// Cells of the picture: 0 paint, 1 dark, 2 cabin, 3 tyre, 4 rim, 5 head light, 6 tail light, 7 plate, 8 stripe

/** Smooth between the rows of a table whose first column is `z`, from the tail to the nose. */
function at(table, z) {
  const i = Math.max(
    0,
    Math.min(
      table.length - 2,
      table.findLastIndex(([from]) => from <= z),
    ),
  )
  const row = (k) => table[Math.max(0, Math.min(table.length - 1, k))]
  const f = (z - row(i)[0]) / (row(i + 1)[0] - row(i)[0])
  return row(0).map((_, k) => {
    const [a, b, c, d] = [-1, 0, 1, 2].map((step) => row(i + step)[k])
    return b + 0.5 * f * (c - a + f * (2 * a - 5 * b + 4 * c - d + f * (3 * (b - c) + d - a)))
  })
}

/** Place, half width, lower edge, where it is widest, upper edge. */
const body = [
  [-2.2, 0.84, 0.42, 0.68, 0.85],
  [-2.12, 0.91, 0.33, 0.68, 0.91],
  [-1.8, 0.96, 0.24, 0.66, 0.93],
  [-1.32, 0.98, 0.2, 0.64, 0.92],
  [-0.6, 0.94, 0.17, 0.6, 0.88],
  [0.2, 0.92, 0.17, 0.58, 0.84],
  [0.8, 0.94, 0.17, 0.58, 0.79],
  [1.36, 0.96, 0.18, 0.57, 0.74],
  [1.8, 0.92, 0.2, 0.5, 0.63],
  [2.08, 0.82, 0.22, 0.42, 0.51],
  [2.2, 0.7, 0.25, 0.37, 0.45],
]
const cabin = [
  [-1.8, 0.56, 0.7, 0.75, 0.88],
  [-1.4, 0.65, 0.7, 0.78, 1.02],
  [-0.9, 0.71, 0.7, 0.8, 1.15],
  [-0.4, 0.73, 0.7, 0.8, 1.21],
  [0.05, 0.73, 0.7, 0.8, 1.18],
  [0.55, 0.71, 0.68, 0.76, 0.99],
  [1.05, 0.62, 0.6, 0.65, 0.68],
]
const AXLES = [-1.32, 1.36]
const HUB = 0.345
const ARCH = 0.405

const power = (x, n) => Math.sign(x) * Math.abs(x) ** n
/** A point of the skin; `u` goes around the car, from below over its left side. */
function point(table, u, z, out = 0) {
  const [, half, low, widest, high] = at(table, z)
  const angle = -2 * Math.PI * u - Math.PI / 2
  const [across, up] = [Math.cos(angle), Math.sin(angle)]
  let [bottom, middle, top] = [low, widest, high]
  if (table === body)
    for (const axle of AXLES) {
      // The wheels stand in arches, and the wings rise above them.
      const from = Math.abs(z - axle)
      if (from < ARCH && Math.abs(across) > 0.3)
        bottom = Math.max(bottom, HUB + Math.sqrt(ARCH ** 2 - from ** 2))
      top += 0.09 * Math.exp(-((from / 0.42) ** 2)) * Math.abs(across) ** 1.5
    }
  middle = Math.max(middle, bottom + 0.02)
  return [
    (half + out) * power(across, up < 0 ? 0.3 : 0.62),
    middle + (up < 0 ? middle - bottom : top - middle + out) * power(up, up < 0 ? 0.4 : 0.8),
    z,
  ]
}

/** The whole skin, closed at both ends. */
function shell(table, places, cell) {
  const ends = [places[0], ...places, places.at(-1)]
  return skin(
    (u, v) => {
      const i = Math.round(v * (ends.length - 1))
      const [x, y, z] = point(table, u, ends[i])
      if (i > 0 && i < ends.length - 1) return [x, y, z]
      const [, , low, , high] = at(table, z)
      return [0.001 * x, (low + high) / 2 + 0.001 * y, z]
    },
    32,
    ends.length - 1,
    cell,
  )
}

/** Something flat that lies on both sides of the body, between two places around it and two along it. `lean` moves its
 *  outer edge ahead. */
const both = (u, z, cell, [columns, rows], lean = 0) =>
  [u, [1 - u[1], 1 - u[0]]].map(([from, to]) =>
    sheet(
      (a, b) => {
        const around = from + (to - from) * a
        return point(body, around, z[0] + (z[1] - z[0]) * b + lean * Math.abs(around - 0.5), 0.006)
      },
      columns,
      rows,
      cell,
    ),
  )

const steps = (from, to, count) =>
  Array.from({ length: count }, (_, i) => from + ((to - from) * i) / (count - 1))
const arches = AXLES.flatMap((axle) =>
  [-1.006, -0.994, -0.93, -0.75, -0.5, -0.2, 0.2, 0.5, 0.75, 0.93, 0.994, 1.006].map((k) => axle + ARCH * k),
)
const rows = [
  -2.2,
  -2.17,
  -2.12,
  -2,
  -1.85,
  ...arches,
  -0.6,
  -0.2,
  0.2,
  0.6,
  1.85,
  1.95,
  2.05,
  2.13,
  2.18,
  2.2,
]

const lying = turn(2, Math.PI / 2)
const wheels = [-1, 1].flatMap((x) =>
  AXLES.flatMap((z) => [
    put(disc(HUB, 0.27, 3, 0.05), [x * 0.8, HUB, z], lying),
    put(disc(0.25, 0.03, 4, 0.008), [x * 0.925, HUB, z], lying),
  ]),
)
const mirrored = (solid, [x, y, z], q) => [
  put(solid, [x, y, z], q),
  put(solid, [-x, y, z], q && [q[0], -q[1], -q[2], q[3]]),
]

const parts = [
  shell(
    body,
    rows.toSorted((a, b) => a - b),
    0,
  ),
  shell(cabin, steps(-1.8, 1.05, 18), 2),
  ...wheels,
  ...both([0.4827, 0.4982], [0.95, 2.17], 8, [1, 12]),
  ...both([0.3, 0.41], [2.05, 2.2], 5, [5, 3], -1.3),
  ...both([0.12, 0.17], [-0.88, 0.92], 1, [2, 8]),
  ...both([0.215, 0.26], [-1.34, -1.1], 1, [4, 2], 2),
  put(box([1.5, 0.06, 0.05], 0.02, 6), [0, 0.74, -2.2]),
  put(box([1.2, 0.16, 0.05], 0.02, 1), [0, 0.46, -2.19]),
  put(box([0.42, 0.11, 0.03], 0.01, 7), [0, 0.6, -2.21]),
  put(box([0.9, 0.09, 0.05], 0.02, 1), [0, 0.33, 2.19]),
  ...mirrored(box([0.17, 0.1, 0.1], 0.045, 0), [0.79, 0.9, 0.46]),
  put(box([1.6, 0.035, 0.26], 0.016, 0), [0, 1.13, -2.02], turn(0, -0.1)),
  ...mirrored(box([0.04, 0.26, 0.14], 0.015, 1), [0.58, 1.0, -1.98]),
]

const plain = (from, to) =>
  `<linearGradient id="${from.slice(1)}" x2="0" y2="1"><stop stop-color="${from}"/><stop offset="1" stop-color="${to}"/></linearGradient><rect width="256" height="256" fill="url(${from})"/>`
const paint = (id) =>
  `<linearGradient id="${id}"><stop stop-color="#2a0d08"/><stop offset=".12" stop-color="#8c2209"/><stop offset=".25" stop-color="#e0450f"/><stop offset=".5" stop-color="#ff7a2a"/><stop offset=".75" stop-color="#e0450f"/><stop offset=".88" stop-color="#8c2209"/><stop offset="1" stop-color="#2a0d08"/></linearGradient>`

export const car = {
  name: 'car',
  parts: parts.map((solid) => ({ solid })),
  cells: [
    // Around the car from below: the roof lies in the middle, the nose above.
    `${paint('paint')}<rect width="256" height="256" fill="url(#paint)"/>`,
    plain('#262b36', '#12151c'),
    `<linearGradient id="glass" x2="0" y2="1"><stop stop-color="#16202f"/><stop offset=".5" stop-color="#33485f"/><stop offset="1" stop-color="#121a26"/></linearGradient><rect width="256" height="256" fill="url(#glass)"/>
     ${paint('roof')}<path d="M92 112h72v60h-72z" fill="#ff7a2a"/>`,
    plain('#20232a', '#15171c'),
    // A disc shows its upper face in the upper part of its cell: spokes as upright stripes.
    `<rect width="256" height="256" fill="#3a404c"/>${Array.from({ length: 10 }, (_, i) => `<rect x="${i * 25.6}" width="13" height="256" fill="#e6ebf3"/>`).join('')}`,
    plain('#ffffff', '#bfe6ff'),
    plain('#ff5040', '#c8140c'),
    `<rect width="256" height="256" fill="#eef2f7"/><rect x="30" y="96" width="196" height="64" fill="#3a4352"/>`,
    plain('#fff8ee', '#f2dfc8'),
  ],
}
