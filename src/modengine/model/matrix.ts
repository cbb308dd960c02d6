// 4 × 4 matrices in the order of glTF and WebGL: column by column.

export type Matrix = Float32Array
type Three = ArrayLike<number>

export const identity = () => new Float32Array([1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1])

/** `to` may be `b`. */
export function multiply(a: Matrix, b: Matrix, to: Matrix = new Float32Array(16)) {
  const at = (i: number) => a[i] as number
  for (let i = 0; i < 16; i += 4) {
    const [x, y, z, w] = [b[i] as number, b[i + 1] as number, b[i + 2] as number, b[i + 3] as number]
    for (let k = 0; k < 4; k++) to[i + k] = at(k) * x + at(4 + k) * y + at(8 + k) * z + at(12 + k) * w
  }
  return to
}

/** Moves, turns by a quaternion and scales. */
export function compose(t: Three, r: Three, s: Three, to: Matrix = new Float32Array(16)) {
  const [x, y, z, w] = [r[0], r[1], r[2], r[3]] as [number, number, number, number]
  const [sx, sy, sz] = [s[0], s[1], s[2]] as [number, number, number]
  to[0] = (1 - 2 * (y * y + z * z)) * sx
  to[1] = 2 * (x * y + z * w) * sx
  to[2] = 2 * (x * z - y * w) * sx
  to[4] = 2 * (x * y - z * w) * sy
  to[5] = (1 - 2 * (x * x + z * z)) * sy
  to[6] = 2 * (y * z + x * w) * sy
  to[8] = 2 * (x * z + y * w) * sz
  to[9] = 2 * (y * z - x * w) * sz
  to[10] = (1 - 2 * (x * x + y * y)) * sz
  to[3] = to[7] = to[11] = 0
  to[12] = t[0] as number
  to[13] = t[1] as number
  to[14] = t[2] as number
  to[15] = 1
  return to
}

const still = [0, 0, 0]
const turnless = [0, 0, 0, 1]
export const moved = (x: number, y: number, z: number) => compose([x, y, z], turnless, [1, 1, 1])
export const scaled = (s: number) => compose(still, turnless, [s, s, s])
/** A turn around one of the axes x, y and z. */
export function turned(axis: 0 | 1 | 2, angle: number) {
  const r = [0, 0, 0, Math.cos(angle / 2)]
  r[axis] = Math.sin(angle / 2)
  return compose(still, r, [1, 1, 1])
}

export function perspective(angle: number, aspect: number, near: number, far: number) {
  const f = 1 / Math.tan(angle / 2)
  const to = new Float32Array(16)
  to[0] = f / aspect
  to[5] = f
  to[10] = (far + near) / (near - far)
  to[11] = -1
  to[14] = (2 * far * near) / (near - far)
  return to
}

/** From an eye on the plane x = 0 towards a point on it. */
export function lookAt(eye: readonly [number, number, number], at: readonly [number, number, number]) {
  return multiply(turned(0, Math.atan2(eye[1] - at[1], eye[2] - at[2])), moved(-eye[0], -eye[1], -eye[2]))
}

/** What has no inverse, turns into the identity. */
export function invert(m: Matrix, to: Matrix = new Float32Array(16)) {
  const v = (i: number) => m[i] as number
  // 2 × 2 determinants of the upper and the lower half.
  const pairs = (at: number) =>
    [
      [0, 1],
      [0, 2],
      [0, 3],
      [1, 2],
      [1, 3],
      [2, 3],
    ].map(
      ([a, b]) =>
        v(at + (a as number)) * v(at + 4 + (b as number)) - v(at + (b as number)) * v(at + 4 + (a as number)),
    )
  const [s0, s1, s2, s3, s4, s5] = pairs(0) as [number, number, number, number, number, number]
  const [c0, c1, c2, c3, c4, c5] = pairs(8) as [number, number, number, number, number, number]
  const det = s0 * c5 - s1 * c4 + s2 * c3 + s3 * c2 - s4 * c1 + s5 * c0
  if (!det || !Number.isFinite(det)) {
    to.set(identity())
    return to
  }
  const out = [
    v(5) * c5 - v(6) * c4 + v(7) * c3,
    -v(1) * c5 + v(2) * c4 - v(3) * c3,
    v(13) * s5 - v(14) * s4 + v(15) * s3,
    -v(9) * s5 + v(10) * s4 - v(11) * s3,
    -v(4) * c5 + v(6) * c2 - v(7) * c1,
    v(0) * c5 - v(2) * c2 + v(3) * c1,
    -v(12) * s5 + v(14) * s2 - v(15) * s1,
    v(8) * s5 - v(10) * s2 + v(11) * s1,
    v(4) * c4 - v(5) * c2 + v(7) * c0,
    -v(0) * c4 + v(1) * c2 - v(3) * c0,
    v(12) * s4 - v(13) * s2 + v(15) * s0,
    -v(8) * s4 + v(9) * s2 - v(11) * s0,
    -v(4) * c3 + v(5) * c1 - v(6) * c0,
    v(0) * c3 - v(1) * c1 + v(2) * c0,
    -v(12) * s3 + v(13) * s1 - v(14) * s0,
    v(8) * s3 - v(9) * s1 + v(10) * s0,
  ]
  for (let i = 0; i < 16; i++) to[i] = (out[i] as number) / det
  return to
}
