// Writes a figure as a GLB file.

const FLOAT = 5126
const SHORT = 5123
const BYTE = 5121
const SIGNED = 5120
const ARRAY = 34962

/** Where a solid closes in a point, every second triangle is a mere line. */
function hasArea(pos, corners) {
  const [a, b, c] = corners.map((corner) => pos.slice(3 * corner, 3 * corner + 3))
  // Corners are compared by place, since points at a tip have numbers of their own. A lathe keeps
  // a radius of 0.0001 there, which leaves them at most 0.0002 apart.
  const apart = (p, q) => Math.hypot(...p.map((value, k) => value - q[k])) > 0.002
  return apart(a, b) && apart(b, c) && apart(c, a)
}

/** `parts`: solids, each with the number of the joint that moves it. `joints`: name, parent and place of each. */
export function glb({ name, parts, joints, picture, dance }) {
  const chunks = []
  const bufferViews = []
  const accessors = []
  let length = 0
  // Appends bytes to the binary chunk and returns the number of their view. Zeros fill up to a
  // multiple of four, so that the next view starts aligned: 5 bytes take 8, while `byteLength`
  // stays 5.
  const view = (bytes, target) => {
    bufferViews.push({ buffer: 0, byteOffset: length, byteLength: bytes.length, target })
    const padded = Buffer.alloc(Math.ceil(bytes.length / 4) * 4)
    padded.set(bytes)
    chunks.push(padded)
    length += padded.length
    return bufferViews.length - 1
  }
  const list = (values, type, componentType, size, target) => {
    const typed = { [FLOAT]: Float32Array, [SHORT]: Uint16Array, [BYTE]: Uint8Array }[componentType].from(
      values,
    )
    const accessor = { bufferView: view(Buffer.from(typed.buffer), target), componentType, type }
    accessor.count = values.length / size
    // glTF demands bounds for positions and animation times. They are read from `typed`, because
    // rounding to 32 bits could put a stored value outside bounds taken from `values`.
    if (size === 3 || type === 'SCALAR') {
      const column = (k, best) => {
        let found = typed[k]
        for (let i = k; i < typed.length; i += size) found = best(found, typed[i])
        return found
      }
      accessor.min = Array.from({ length: size }, (_, k) => column(k, Math.min))
      accessor.max = Array.from({ length: size }, (_, k) => column(k, Math.max))
    }
    return accessors.push(accessor) - 1
  }

  /** Parts of one, as whole numbers. */
  const share = (values, type, componentType, size, full) => {
    // With `full` 65535, 0.5 is stored as 32768, and `normalized` makes the reader divide by 65535
    // again. Weights already come as 0 or 255, hence their `full` of 1.
    const whole = values.map((value) => Math.round(value * full))
    const index = list(whole, type, componentType, size, ARRAY)
    accessors[index].normalized = true
    return index
  }
  /** Numbers from -1 to 1, in a byte each. */
  const bytes = (values, size) => {
    // glTF wants vertex data aligned to four bytes, so a zero follows three values: byte 6 is
    // value 5, the z of the second vertex, and byte 7 is 0.
    const small = Int8Array.from({ length: (values.length / size) * 4 }, (_, i) =>
      i % 4 < size ? Math.round(values[Math.floor(i / 4) * size + (i % 4)] * 127) : 0,
    )
    const bufferView = view(Buffer.from(small.buffer), ARRAY)
    bufferViews[bufferView].byteStride = 4
    const accessor = { bufferView, componentType: SIGNED, normalized: true, type: `VEC${size}` }
    return accessors.push({ ...accessor, count: values.length / size }) - 1
  }

  const all = { pos: [], nrm: [], uv: [], idx: [], joint: [], weight: [] }
  for (const { solid, joint } of parts) {
    // Taken before this solid's points are added: its corners count from 0 and are shifted by the
    // points already there.
    const first = all.pos.length / 3
    for (const key of ['pos', 'nrm', 'uv']) for (const value of solid[key]) all[key].push(value)
    for (let i = 0; i < solid.idx.length; i += 3) {
      const corners = solid.idx.slice(i, i + 3)
      if (hasArea(solid.pos, corners)) all.idx.push(...corners.map((corner) => first + corner))
    }
    for (let i = 0; i < solid.pos.length / 3; i++) {
      all.joint.push(joint ?? 0, 0, 0, 0)
      all.weight.push(255, 0, 0, 0)
    }
  }
  const attributes = {
    POSITION: list(all.pos, 'VEC3', FLOAT, 3, ARRAY),
    NORMAL: bytes(all.nrm, 3),
    TEXCOORD_0: share(all.uv, 'VEC2', SHORT, 2, 65535),
  }
  const json = {
    asset: { version: '2.0' },
    scene: 0,
    nodes: [{ name, mesh: 0 }],
    scenes: [{ nodes: [0] }],
    materials: [
      { pbrMetallicRoughness: { baseColorTexture: { index: 0 }, metallicFactor: 0, roughnessFactor: 0.6 } },
    ],
    textures: [{ source: 0 }],
    images: [{ bufferView: view(picture), mimeType: 'image/jpeg' }],
  }
  // Node 0 carries the mesh and joint i becomes node i + 1, a shift that recurs in children, skin
  // and animation.
  if (joints) {
    attributes.JOINTS_0 = list(all.joint, 'VEC4', BYTE, 4, ARRAY)
    attributes.WEIGHTS_0 = share(all.weight, 'VEC4', BYTE, 4, 1)
    // Nodes are placed relative to their parent, joints in the figure's space: a chest at 1.12 on
    // hips at 0.94 gets 0.18.
    const from = ({ parent, at }) => at.map((value, k) => value - (parent < 0 ? 0 : joints[parent].at[k]))
    json.nodes.push(
      ...joints.map((joint, i) => {
        const children = joints.flatMap(({ parent }, k) => (parent === i ? [k + 1] : []))
        return { name: joint.name, translation: from(joint), ...(children.length && { children }) }
      }),
    )
    json.scenes[0].nodes.push(1)
    json.nodes[0].skin = 0
    // Joints are not turned at rest, so a shift by the negated place undoes their placement.
    // Matrices go column by column, which puts the shift last.
    const bind = joints.flatMap(({ at: [x, y, z] }) => [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, -x, -y, -z, 1])
    json.skins = [
      {
        joints: joints.map((_, i) => i + 1),
        skeleton: 1,
        inverseBindMatrices: list(bind, 'MAT4', FLOAT, 16),
      },
    ]
  }
  if (dance) {
    const input = list(dance.times, 'SCALAR', FLOAT, 1)
    const tracks = dance.tracks.map(({ joint, path, values }) => {
      const size = path === 'rotation' ? 4 : 3
      return { node: joint + 1, path, output: list(values.flat(), `VEC${size}`, FLOAT, size) }
    })
    json.animations = [
      {
        name: 'Dance',
        samplers: tracks.map(({ output }) => ({ input, output, interpolation: 'LINEAR' })),
        channels: tracks.map(({ node, path }, sampler) => ({ sampler, target: { node, path } })),
      },
    ]
  }
  // Stored in 16 bits: a figure may have at most 65535 vertices, as larger numbers would wrap
  // round.
  const indices = list(all.idx, 'SCALAR', SHORT, 1, 34963)
  json.meshes = [{ name, primitives: [{ attributes, indices, material: 0 }] }]
  // Has to follow the last `view`, because `length` is final only then.
  Object.assign(json, { accessors, bufferViews, buffers: [{ byteLength: length }] })

  const text = Buffer.from(JSON.stringify(json))
  // JSON is padded with spaces, which parsers ignore; zeros would be invalid there.
  const head = Buffer.alloc(Math.ceil(text.length / 4) * 4, ' ')
  head.set(text)
  const word = (...values) => Buffer.from(Uint32Array.from(values).buffer)
  // 12 bytes of file header and 8 before each of the two chunks: 1004 of JSON and 2000 of data
  // make 3032.
  const total = 12 + 8 + head.length + 8 + length
  return Buffer.concat([
    word(0x46546c67, 2, total),
    word(head.length, 0x4e4f534a),
    head,
    word(length, 0x004e4942),
    ...chunks,
  ])
}
