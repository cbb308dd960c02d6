// The robot and the astronaut: one skeleton, two bodies, one dance. A unit is about half their height.
import { back, ball, box, disc, limb, put, sheet, times, turn, turned } from './solid.mjs'

const joints = []
/**
 * `at` is the place at rest in the figure's space, not relative to the parent. The parent must be
 * listed already; a name that is not found gives -1, which marks the root.
 */
const joint = (name, parent, at) => {
  joints.push({ name, parent: joints.findIndex((one) => one.name === parent), at })
}
// The hips have to stay first: `pose` measures the legs from joint 0, the dance moves joint 0, and
// `glb` hangs the skeleton into the scene by it.
joint('hips', '', [0, 0.94, 0])
joint('chest', 'hips', [0, 1.12, 0])
joint('head', 'chest', [0, 1.55, 0])
for (const [side, x] of [
  ['left', 1],
  ['right', -1],
]) {
  joint(`${side} arm`, 'chest', [x * 0.33, 1.44, 0])
  joint(`${side} forearm`, `${side} arm`, [x * 0.33, 1.15, 0])
  joint(`${side} hand`, `${side} forearm`, [x * 0.33, 0.88, 0])
  joint(`${side} leg`, 'hips', [x * 0.15, 0.88, 0])
  joint(`${side} shin`, `${side} leg`, [x * 0.15, 0.5, 0])
  joint(`${side} foot`, `${side} shin`, [x * 0.15, 0.12, 0])
}
const numberOf = (name) => joints.findIndex((one) => one.name === name)

/** Solids on joints; those of a limb are made for both sides. */
function body(build) {
  const parts = []
  const on = (name, solid, at = [0, 0, 0], q, scale) => {
    // `at` counts from the joint: 0.23 above the head joint at 1.55 is 1.78. An unknown name
    // throws here.
    const place = joints[numberOf(name)].at.map((value, k) => value + at[k])
    parts.push({ solid: put(solid, place, q, scale), joint: numberOf(name) })
  }
  build(on)
  return parts
}
const SIDES = [
  ['left', 1],
  ['right', -1],
]
const lying = turn(2, Math.PI / 2)

// Cells of the pictures: 0 shell, 1 dark, 2 metal, 3 accent, 4 face, 5 chest, 6 back, 7 light

const robot = (on) => {
  on('head', disc(0.09, 0.1, 2), [0, -0.02, 0])
  on('head', box([0.52, 0.42, 0.42], 0.13, [0, 0, 0, 0, 4, 0]), [0, 0.23, 0])
  on('head', limb(0.013, 0.013, 0.13, 2), [0, 0.57, 0])
  on('head', ball(0.04, 3), [0, 0.6, 0])
  for (const [, x] of SIDES) on('head', disc(0.1, 0.07, 3), [x * 0.275, 0.23, 0], lying)
  on('chest', box([0.5, 0.42, 0.34], 0.12, [0, 0, 0, 0, 5, 6]), [0, 0.2, 0])
  on('hips', disc(0.13, 0.2, 1), [0, 0.1, 0])
  on('hips', box([0.38, 0.18, 0.28], 0.08, 0), [0, -0.02, 0])
  for (const [side, x] of SIDES) {
    // A ball without an offset has its centre on the joint, so it stays in place and covers the
    // gap however the limb bends.
    on(`${side} arm`, ball(0.1, 3))
    on(`${side} arm`, limb(0.062, 0.055, 0.26, 2))
    on(`${side} forearm`, ball(0.068, 1))
    on(`${side} forearm`, limb(0.075, 0.095, 0.2, 0), [0, -0.04, 0])
    on(`${side} hand`, ball(0.065, 1))
    on(`${side} hand`, box([0.09, 0.12, 0.13], 0.04, 2), [0, -0.07, 0])
    // `-x` puts this piece on the side towards the body, and the negative turn around x tilts its
    // lower end forward.
    on(`${side} hand`, limb(0.024, 0.022, 0.06, 2), [-x * 0.045, -0.06, 0.06], turn(0, -0.6))
    on(`${side} leg`, ball(0.095, 1))
    on(`${side} leg`, limb(0.085, 0.07, 0.3, 2), [0, -0.03, 0])
    on(`${side} shin`, ball(0.08, 3))
    on(`${side} shin`, limb(0.085, 0.11, 0.23, 0), [0, -0.05, 0])
    on(`${side} foot`, ball(0.07, 1), [0, 0.01, 0])
    // The sole lies on the ground: joint at 0.12, less 0.06 for the offset and 0.06 for half the
    // height, is 0. The astronaut's foot comes to 0 as well.
    on(`${side} foot`, box([0.2, 0.12, 0.34], 0.055, [0, 0, 0, 1, 3, 0]), [0, -0.06, 0.05])
  }
}

/** An oval on the front of a ball; both angles are counted from its middle. */
const visor = (r, across, up, cell) =>
  sheet(
    (u, v) => {
      // `a` falls from 1 to -1 on purpose: `sheet` then yields normals and triangles that face
      // outward, to +z. Rising, it would turn them into the ball.
      const [a, b] = [1 - 2 * u, 2 * v - 1]
      // The roots pull the corners of the square onto the oval: at a = b = 1 both factors are
      // 0.71, and the squares of the shares add up to 1.
      const [turned, raised] = [across * a * Math.sqrt(1 - (b * b) / 2), up * b * Math.sqrt(1 - (a * a) / 2)]
      const level = r * Math.cos(raised)
      return [level * Math.sin(turned), r * Math.sin(raised), level * Math.cos(turned)]
    },
    12,
    8,
    cell,
  )

const astronaut = (on) => {
  on('head', disc(0.19, 0.08, 2), [0, 0, 0])
  on('head', ball(0.285, 0), [0, 0.24, 0])
  // Helmet, rim and glass have radii 0.285, 0.291 and 0.297, so that no two surfaces coincide and
  // flicker. The glass spans smaller angles, which leaves the rim showing around it.
  on('head', visor(0.291, 1.02, 0.72, 2), [0, 0.24, 0])
  on('head', visor(0.297, 0.94, 0.64, 4), [0, 0.24, 0])
  for (const [, x] of SIDES) on('head', disc(0.09, 0.06, 3), [x * 0.28, 0.24, 0], lying)
  on('chest', box([0.5, 0.46, 0.36], 0.16, [0, 0, 0, 0, 5, 0]), [0, 0.18, 0])
  on('chest', box([0.44, 0.56, 0.2], 0.07, [2, 2, 2, 2, 2, 6]), [0, 0.2, -0.25])
  on('hips', disc(0.215, 0.09, 3), [0, 0.12, 0], undefined, [1, 1, 0.78])
  on('hips', box([0.44, 0.26, 0.33], 0.12, 0), [0, 0, 0])
  for (const [side, x] of SIDES) {
    on(`${side} arm`, ball(0.125, 0))
    on(`${side} arm`, limb(0.11, 0.095, 0.26, 0))
    on(`${side} arm`, disc(0.112, 0.05, 3), [0, -0.12, 0])
    on(`${side} forearm`, limb(0.098, 0.088, 0.2, 0))
    on(`${side} hand`, disc(0.098, 0.045, 2), [0, 0.03, 0])
    on(`${side} hand`, box([0.13, 0.17, 0.15], 0.06, 1), [0, -0.07, 0])
    on(`${side} hand`, limb(0.032, 0.03, 0.05, 1), [-x * 0.06, -0.04, 0.06], turn(0, -0.6))
    on(`${side} leg`, limb(0.14, 0.115, 0.33, 0))
    on(`${side} shin`, limb(0.118, 0.11, 0.25, 0))
    on(`${side} shin`, disc(0.124, 0.05, 3), [0, -0.16, 0])
    on(`${side} foot`, box([0.22, 0.18, 0.36], 0.08, [1, 1, 1, 2, 1, 1]), [0, -0.03, 0.05])
  }
}

// The dance: eight beats, then from the beginning. The feet stand where they are put, whatever the hips do.

const BEATS = 8
const SECONDS = 4
const KEYS_A_BEAT = 8
/**
 * Both lengths follow from the joints: leg 0.88, shin 0.5, foot 0.12. If those move, these must
 * change too, or the feet miss their places.
 */
const THIGH = 0.38
const SHIN = 0.38
const TURN = 2 * Math.PI

/**
 * Counts in whole cycles, not radians: `wave(0.25)` is 1. `wave(beat / 4)` thus repeats after four
 * beats; a period that does not divide the eight beats would break the loop.
 */
const wave = (x) => Math.sin(TURN * x)
/** Rises and falls once within a beat, softly. */
const hop = (x) => (1 - Math.cos(TURN * x)) / 2

function pose(beat) {
  const q = {}
  const bar = beat / 4
  const sway = wave(beat / 2)
  const hipsTurn = times(turn(1, 0.22 * wave(beat / 4)), turn(2, 0.07 * sway))
  // At the resting height of 0.94 the legs are straight. The 0.045 keeps the hips lower, which
  // leaves the knees some bend to work with.
  const hips = [0.085 * sway, 0.94 - 0.045 - 0.05 * hop(beat), 0.02 * wave(beat)]
  q.hips = hipsTurn
  // Turns are relative to the parent and add up along the spine: about the y axis 0.22 of the hips
  // and -0.34 here leave the chest at about -0.12, against the hips.
  q.chest = times(turn(1, -0.34 * wave(beat / 4)), times(turn(2, -0.12 * sway), turn(0, 0.07 * hop(beat))))
  q.head = times(turn(1, 0.2 * wave(beat / 4)), times(turn(2, 0.1 * sway), turn(0, 0.16 * hop(beat) - 0.04)))

  for (const [side, x] of SIDES) {
    // The free foot taps outward on its beat.
    const lift = Math.max(0, -x * sway) ** 2
    const foot = [x * (0.17 + 0.07 * lift), 0.12 + 0.07 * lift * hop(beat), 0.06 * lift]
    const leg = joints[numberOf(`${side} leg`)].at.map((value, k) => value - joints[0].at[k])
    const hip = turned(hipsTurn, leg).map((value, k) => value + hips[k])
    // From the hip to the foot, seen from the turned hips, because the leg's turn is relative to
    // them.
    const [vx, vy, vz] = turned(
      back(hipsTurn),
      foot.map((value, k) => value - hip[k]),
    )
    // Stops just short of the full length, which keeps both arccosines below within their range
    // and the knee from locking.
    const reach = Math.min(Math.hypot(vx, vy, vz), 0.999 * (THIGH + SHIN))
    // Law of cosines in the triangle of thigh, shin and reach. A reach of 0.7 gives a `bend` of
    // 0.4 and a `knee` of 0.8: the thigh points that far ahead of the foot, and the shin comes
    // back.
    const bend = Math.acos((THIGH ** 2 + reach ** 2 - SHIN ** 2) / (2 * THIGH * reach))
    const knee = Math.PI - Math.acos((THIGH ** 2 + SHIN ** 2 - reach ** 2) / (2 * THIGH * SHIN))
    const outward = turn(2, Math.atan2(vx, -vy))
    const forward = -Math.atan2(vz, Math.hypot(vx, vy)) - bend
    q[`${side} leg`] = times(outward, turn(0, forward))
    q[`${side} shin`] = turn(0, knee)
    // The shin's turn in the figure's space; both turns around x simply add. Undoing it keeps the
    // foot level, and the turns after it point the toes outward and dip them during a tap.
    const whole = times(hipsTurn, times(outward, turn(0, forward + knee)))
    q[`${side} foot`] = times(back(whole), times(turn(1, x * 0.25), turn(0, 0.35 * lift * hop(beat))))

    // Four beats the arms swing at the sides, four beats they go up in turn.
    const up = hop(bar / 2) ** 0.7
    const own = wave(beat / 2 + (x > 0 ? 0 : 0.5))
    // Angle away from hanging straight down: 0.17 to 0.53 while swinging, 1.1 to 2.4 when up,
    // where 1.57 is level.
    const raise = (1 - up) * (0.35 + 0.18 * own) + up * (1.75 + 0.65 * own)
    q[`${side} arm`] = times(turn(2, x * raise), turn(0, -0.55 * (1 - up) * own - 0.25))
    q[`${side} forearm`] = times(
      turn(0, -(1.15 + 0.35 * own) * (1 - up)),
      turn(2, x * up * (0.75 - 0.5 * own)),
    )
    q[`${side} hand`] = turn(2, x * 0.35 * wave(beat))
  }
  return { hips, q }
}

function danced() {
  // 65 keys, from 0 to 4 seconds. The last is beat 8, which the remainder turns into beat 0, so
  // the dance ends in the pose it starts from and loops without a jump.
  const keys = Array.from({ length: BEATS * KEYS_A_BEAT + 1 }, (_, i) => i / KEYS_A_BEAT)
  const poses = keys.map((beat) => pose(beat % BEATS))
  return {
    times: keys.map((beat) => (beat * SECONDS) / BEATS),
    tracks: [
      { joint: 0, path: 'translation', values: poses.map(({ hips }) => hips) },
      ...joints.map(({ name }, i) => ({
        joint: i,
        path: 'rotation',
        values: poses.map(({ q }) => q[name] ?? [0, 0, 0, 1]),
      })),
    ],
  }
}

// The pictures, cell by cell, each 256 × 256

const plain = (from, to) =>
  `<linearGradient id="${from.slice(1)}" x2="0" y2="1"><stop stop-color="${from}"/><stop offset="1" stop-color="${to}"/></linearGradient><rect width="256" height="256" fill="url(${from})"/>`

/**
 * The order is the cell number that the solids name. `plain` makes the gradient's id from its
 * first colour, so these differ slightly, as `#f4f8ff` and `#f4f8fe` do: equal ids within one SVG
 * would clash.
 */
const robotCells = [
  plain('#f4f8ff', '#c3d0e6'),
  plain('#2b3448', '#171c2a'),
  plain('#9fb0cc', '#66779a'),
  plain('#37d6ff', '#1688e8'),
  `${plain('#f4f8fe', '#c9d5e9')}<rect x="26" y="44" width="204" height="156" rx="58" fill="#0c1322"/>
   <rect x="32" y="50" width="192" height="144" rx="52" fill="none" stroke="#27406b" stroke-width="4"/>
   <g fill="#5ff0ff"><rect x="68" y="86" width="34" height="52" rx="17"/><rect x="154" y="86" width="34" height="52" rx="17"/></g>
   <path d="M100 158q28 22 56 0" fill="none" stroke="#5ff0ff" stroke-width="9" stroke-linecap="round"/>`,
  `${plain('#f3f8ff', '#bccbe3')}<circle cx="128" cy="112" r="52" fill="#0c1322"/><circle cx="128" cy="112" r="38" fill="none" stroke="#37d6ff" stroke-width="12"/>
   <circle cx="128" cy="112" r="15" fill="#c9fbff"/><path d="M70 204h116" stroke="#7f91b3" stroke-width="9" stroke-linecap="round"/>`,
  `${plain('#f2f8ff', '#bbcbe3')}<g fill="#3a4762"><rect x="66" y="70" width="124" height="14" rx="7"/><rect x="66" y="104" width="124" height="14" rx="7"/><rect x="66" y="138" width="124" height="14" rx="7"/></g>`,
]
const astronautCells = [
  plain('#ffffff', '#d6dce8'),
  plain('#8b95a8', '#5b6579'),
  plain('#c4ccda', '#8c97ac'),
  plain('#ff9a3d', '#ec6a1c'),
  `<linearGradient id="visor" x2="1" y2="1"><stop stop-color="#ffcf6b"/><stop offset=".45" stop-color="#c5631f"/><stop offset="1" stop-color="#2a1638"/></linearGradient><rect width="256" height="256" fill="url(#visor)"/>
   <path d="M0 96h256v10H0z" fill="#fff2c9" opacity=".5"/>`,
  `${plain('#fffffe', '#d5dce8')}<rect x="70" y="92" width="116" height="84" rx="14" fill="#5b6579"/><g><circle cx="98" cy="118" r="11" fill="#ff6b5e"/><circle cx="128" cy="118" r="11" fill="#ffd257"/><circle cx="158" cy="118" r="11" fill="#59e39a"/></g>
   <rect x="88" y="142" width="80" height="16" rx="8" fill="#a9e6ff"/>`,
  `${plain('#c5ccda', '#8d97ac')}<rect x="52" y="44" width="152" height="70" rx="16" fill="#6a758b"/><rect x="52" y="136" width="152" height="70" rx="16" fill="#6a758b"/>`,
]

/**
 * Both figures share one `joints` array, so a change to it reaches both. `glb` also takes a
 * `picture` as JPEG bytes, whereas `cells` holds SVG markup.
 */
export const people = [
  { name: 'robot', parts: body(robot), joints, dance: danced(), cells: robotCells },
  { name: 'astronaut', parts: body(astronaut), joints, dance: danced(), cells: astronautCells },
]
