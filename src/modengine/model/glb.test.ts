import { expect, test } from 'vitest'
import { applyAnimation, parseGLB, updateWorlds } from './glb'

/** A GLB file of these numbers and that structure. */
function glb(json: object, numbers: number[] = [0], version = 2) {
  const text = new TextEncoder().encode(JSON.stringify(json))
  const padded = new Uint8Array(Math.ceil(text.length / 4) * 4).fill(32)
  padded.set(text)
  const bin = new Uint8Array(Float32Array.from(numbers).buffer)
  const word = (...values: number[]) => new Uint8Array(Uint32Array.from(values).buffer)
  return new Blob([
    word(0x46546c67, version, 0, padded.length, 0x4e4f534a),
    padded,
    word(bin.length, 0x004e4942),
    bin,
  ]).arrayBuffer()
}
const bufferViews = [{}]
const floats = (type: string, count: number, first = 0) => ({
  ...{ bufferView: 0, byteOffset: 4 * first, componentType: 5126 },
  ...{ type, count },
})
const triangle = (more = {}) => ({
  bufferViews,
  accessors: [floats('VEC3', 3), { ...floats('SCALAR', 3, 9), componentType: 5125 }],
  meshes: [{ primitives: [{ attributes: { POSITION: 0 }, indices: 1 }] }],
  nodes: [{ mesh: 0, translation: [10, 0, 0] }],
  ...more,
})
const corners = [0, 0, 0, 4, 0, 0, 0, 2, 0, 0, 0, 0]

test('a triangle: its place, its box, and what it leaves unsaid', async () => {
  const model = await parseGLB(await glb(triangle(), corners))
  expect(model.center).toEqual([12, 1, 0])
  expect([model.size, model.normScale, model.sceneRoots]).toEqual([4, 0.25, [0]])
  expect(model.meshes[0]?.prims[0]?.idx).toBeInstanceOf(Uint16Array)
  expect([...(model.meshes[0]?.prims[0]?.nrm ?? [])]).toEqual([0, 1, 0, 0, 1, 0, 0, 1, 0])
  expect(model.materials).toEqual([{ base: [1, 1, 1, 1], tex: -1, blend: false, cull: true }])
  const empty = await parseGLB(await glb({}))
  expect([empty.bounds.min, empty.size]).toEqual([[-1, -1, -1], 2])
})

const doubling = Array.from({ length: 40 }, (_, i) => ({ children: i < 39 ? [i + 1, i + 1] : [] }))
const huge = { type: 'VEC3', componentType: 5126, count: 1e9 }
test.each([
  ['an accessor without data', { accessors: [huge, huge] }, '模型太大'],
  ['nodes that double with each step down', { nodes: doubling }, '模型太大'],
  ['more nodes than can be made', { nodes: Array(200_000).fill({}) }, '模型太大'],
  ['a text that is too long to read', { asset: ' '.repeat(9 << 20) }, '模型太大'],
  ['nodes in a ring', { nodes: [{ children: [1] }, { children: [0] }] }, '节点成环'],
  ['a node that is missing', { nodes: [{ children: [3] }] }, 'node 3 不存在'],
])('refused: %s', async (_, more, message) => {
  await expect(glb(triangle(more), corners).then(parseGLB)).rejects.toThrow(message)
})

test('other files are refused by name', async () => {
  await expect(parseGLB(new ArrayBuffer(19))).rejects.toThrow('不是 GLB 文件')
  await expect(parseGLB(await glb({}, [], 1))).rejects.toThrow('仅支持 glTF 2.0 的 GLB')
  await expect(parseGLB((await glb({}, [])).slice(0, 24))).rejects.toThrow('GLB 缺少数据块')
  await expect(parseGLB((await glb(triangle(), corners)).slice(0, -8))).rejects.toThrow()
})

test('an animation begins anew, takes the shorter way round, and holds its steps', async () => {
  const turn = (sign: number) => [0, 0, sign * Math.SQRT1_2, sign * Math.SQRT1_2]
  const times = [0, 1, 2]
  const moves = [0, 0, 0, 8, 0, 0, 0, 0, 0]
  const turns = [0, 0, 0, 1, ...turn(-1), 0, 0, 0, 1]
  const channel = (sampler: number, node: number, path: string) => ({ sampler, target: { node, path } })
  const json = {
    bufferViews,
    accessors: [floats('SCALAR', 3), floats('VEC3', 3, 3), floats('VEC4', 3, 12)],
    nodes: [{}, {}],
    animations: [
      {
        samplers: [
          { input: 0, output: 1 },
          { input: 0, output: 2 },
          { input: 0, output: 1, interpolation: 'STEP' },
        ],
        channels: [channel(0, 0, 'translation'), channel(1, 0, 'rotation'), channel(2, 1, 'scale')],
      },
    ],
  }
  const model = await parseGLB(await glb(json, [...times, ...moves, ...turns]))
  applyAnimation(model, model.animations[0] as never, 2.5)
  updateWorlds(model)
  const [moving, stepping] = model.nodes
  expect(moving?.t).toEqual([4, 0, 0])
  expect(moving?.r[3]).toBeCloseTo(Math.cos(Math.PI / 8))
  expect(moving?.world[12]).toBe(4)
  expect(stepping?.s).toEqual([0, 0, 0])
})
