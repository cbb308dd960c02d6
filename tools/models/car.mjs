// A low sports car, its front towards +z. A unit is a metre.
import { box, disc, put, skin, turn } from './solid.mjs'

// Cells of the picture: 0 paint, 1 dark, 2 glass, 3 tyre, 4 rim, 5 head light, 6 tail light, 7 plate

/** Cross-sections from the tail to the nose: place, half width, lower and upper edge. */
const hull = [
  [-2.16, 0.62, 0.42, 0.74],
  [-2.12, 0.8, 0.32, 0.86],
  [-1.9, 0.91, 0.24, 0.93],
  [-1.4, 0.97, 0.2, 0.94],
  [-0.8, 0.93, 0.18, 0.88],
  [0, 0.91, 0.18, 0.83],
  [0.7, 0.93, 0.18, 0.82],
  [1.3, 0.96, 0.2, 0.8],
  [1.75, 0.91, 0.2, 0.68],
  [2.05, 0.8, 0.22, 0.55],
  [2.18, 0.62, 0.27, 0.46],
]
const cabin = [
  [-1.72, 0.5, 0.7, 0.84],
  [-1.45, 0.62, 0.7, 0.97],
  [-0.95, 0.69, 0.7, 1.13],
  [-0.4, 0.71, 0.7, 1.2],
  [0.05, 0.71, 0.7, 1.17],
  [0.55, 0.69, 0.7, 0.98],
  [0.95, 0.6, 0.68, 0.78],
]

/** Smooth between the sections. */
function between(sections, v) {
  const at = v * (sections.length - 1)
  const i = Math.min(sections.length - 2, Math.floor(at))
  const f = at - i
  const section = (k) => sections[Math.max(0, Math.min(sections.length - 1, k))]
  return sections[0].map((_, k) => {
    const [a, b, c, d] = [-1, 0, 1, 2].map((step) => section(i + step)[k])
    return b + 0.5 * f * (c - a + f * (2 * a - 5 * b + 4 * c - d + f * (3 * (b - c) + d - a)))
  })
}

/** A skin around the sections; `square` above 1 gives them corners. Both ends are closed. */
const shell = (sections, square, cell, rows) =>
  skin(
    (u, v) => {
      const inner = Math.max(0, Math.min(1, (v - 0.04) / 0.92))
      const [z, half, low, high] = between(sections, inner)
      const open = v <= 0 || v >= 1 ? 0.001 : 1
      const angle = -2 * Math.PI * u - Math.PI / 2
      const bent = (x) => Math.sign(x) * Math.abs(x) ** (1 / square)
      return [
        open * half * bent(Math.cos(angle)),
        (low + high) / 2 + ((open * (high - low)) / 2) * bent(Math.sin(angle)),
        z,
      ]
    },
    28,
    rows,
    cell,
  )

const lying = turn(2, Math.PI / 2)
const wheels = [-1, 1].flatMap((x) =>
  [-1.32, 1.34].flatMap((z) => [
    put(disc(0.39, 0.05, 1, 0.02), [x * 0.955, 0.36, z], lying),
    put(disc(0.345, 0.3, 3, 0.06), [x * 0.855, 0.345, z], lying),
    put(disc(0.235, 0.03, 4, 0.008), [x * 1.005, 0.345, z], lying),
  ]),
)
const mirrored = (solid, [x, y, z], q) => [
  put(solid, [x, y, z], q),
  put(solid, [-x, y, z], q && [q[0], -q[1], -q[2], q[3]]),
]

const parts = [
  shell(hull, 1.5, 0, 28),
  shell(cabin, 1.35, 2, 16),
  ...wheels,
  // Lights, mirrors, wing, splitter and plate
  ...mirrored(box([0.36, 0.085, 0.3], 0.035, 5), [0.6, 0.545, 1.93], turn(1, 0.42)),
  put(box([1.3, 0.075, 0.08], 0.03, 6), [0, 0.72, -2.14]),
  ...mirrored(box([0.17, 0.1, 0.1], 0.04, 0), [0.84, 0.93, 0.48]),
  put(box([1.72, 0.035, 0.3], 0.016, 1), [0, 1.17, -1.98], turn(0, -0.1)),
  ...mirrored(box([0.04, 0.3, 0.16], 0.015, 1), [0.62, 1.02, -1.95]),
  put(box([1.6, 0.04, 0.3], 0.018, 1), [0, 0.2, 2.02]),
  put(box([0.9, 0.12, 0.06], 0.025, 1), [0, 0.35, 2.15]),
  ...mirrored(box([0.08, 0.09, 1.75], 0.03, 1), [0.9, 0.25, 0]),
  ...mirrored(box([0.06, 0.16, 0.34], 0.03, 1), [0.925, 0.55, -0.72]),
  put(box([0.42, 0.11, 0.03], 0.01, 7), [0, 0.5, -2.18]),
  put(box([1.2, 0.14, 0.12], 0.04, 1), [0, 0.32, -2.08]),
]

const plain = (from, to) =>
  `<linearGradient id="${from.slice(1)}" x2="0" y2="1"><stop stop-color="${from}"/><stop offset="1" stop-color="${to}"/></linearGradient><rect width="256" height="256" fill="url(${from})"/>`

export const car = {
  name: 'car',
  parts: parts.map((solid) => ({ solid })),
  cells: [
    // Around the car from below: the roof lies in the middle.
    `<linearGradient id="paint"><stop stop-color="#5c1206"/><stop offset=".2" stop-color="#d63a10"/><stop offset=".5" stop-color="#ff7a2a"/><stop offset=".8" stop-color="#d63a10"/><stop offset="1" stop-color="#5c1206"/></linearGradient><rect width="256" height="256" fill="url(#paint)"/>
     <path d="M115 0h9v256h-9zM132 0h9v256h-9z" fill="#fff3e2"/>`,
    plain('#262b36', '#12151c'),
    `<linearGradient id="glass" x2="0" y2="1"><stop stop-color="#16202f"/><stop offset=".5" stop-color="#33485f"/><stop offset="1" stop-color="#121a26"/></linearGradient><rect width="256" height="256" fill="url(#glass)"/>`,
    plain('#20232a', '#15171c'),
    // A disc shows its upper face in the upper part of its cell: spokes as upright stripes.
    `<rect width="256" height="256" fill="#3a404c"/>${Array.from({ length: 10 }, (_, i) => `<rect x="${i * 25.6}" width="13" height="256" fill="#e6ebf3"/>`).join('')}`,
    plain('#ffffff', '#bfe6ff'),
    plain('#ff5040', '#c8140c'),
    `<rect width="256" height="256" fill="#eef2f7"/><rect x="30" y="96" width="196" height="64" fill="#3a4352"/>`,
  ],
}
