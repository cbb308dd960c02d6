// The scenes that the engine brings along. They are made once: the engine knows a scene by its identity.

/** A scene as anyone may write it. Only `layers` is certain, and it may hold anything. */
export interface VizDocument {
  name?: string
  clear?: unknown
  layers: readonly unknown[]
}

const middle = { x: 0.5, y: 0.5 }
const to = (src: unknown, out: readonly [number, number], range: readonly [number, number] = [0, 1]) => ({
  src,
  in: range,
  out,
})
const shape = (kind: string, base: object, bind: object) => ({
  type: 'shape',
  kind,
  blend: 'lighter',
  base: { ...middle, ...base },
  bind,
})

export const DEFAULT_VIZ: VizDocument = {
  name: '① 脉冲环',
  clear: null,
  layers: [
    shape(
      'ring',
      { r: 0.155, hue: 200, width: 2.4, glow: 1, alpha: 0.95 },
      { r: to('level', [0.135, 0.235]), hue: to('treble', [188, 320]) },
    ),
    shape(
      'circle',
      { r: 0.085, hue: 280, alpha: 0.5 },
      { r: to('bass', [0.055, 0.185]), alpha: to('bass', [0.22, 0.85]) },
    ),
    shape(
      'poly',
      { r: 0.28, sides: 6, hue: 150, width: 2, alpha: 0.5 },
      { rot: to('mid', [0, 120]), r: to('level', [0.22, 0.34]) },
    ),
  ],
}

const NEON_RING: VizDocument = {
  name: '③ 霓虹环带',
  clear: null,
  layers: [
    shape(
      'ring',
      { r: 0.3, hue: 200, width: 2, alpha: 0.55 },
      { r: to('level', [0.26, 0.36]), hue: to('treble', [190, 320]) },
    ),
    ...Array.from({ length: 16 }, (_, i) =>
      shape(
        'line',
        { len: 0.06, width: 3, hue: 200 + 9 * i, alpha: 0.9, rot: 22.5 * i },
        { len: to({ band: [4 * i, 4 * i + 3] }, [0.05, 0.3]), lw: to('level', [2, 4.5]) },
      ),
    ),
  ],
}

const _viz3d = (model: string, name: string, hue: number): VizDocument => ({
  name,
  clear: null,
  layers: [
    { type: '3d', model, blend: 'source-over', base: { x: 0.5, y: 0.53, size: 0.92, alpha: 1 } },
    shape(
      'ring',
      { r: 0.34, hue, width: 1.6, alpha: 0.35 },
      { r: to('level', [0.3, 0.42]), hue: to('treble', [hue, hue + 120]) },
    ),
  ],
})

const builtin = (id: string, viz: VizDocument) => ({ id, name: viz.name as string, viz })
export const BUILTINS = [
  builtin('ring-pulse', DEFAULT_VIZ),
  builtin('neon-ring', NEON_RING),
  builtin('3d-robot', _viz3d('robot', '④ 3D 机器人', 190)),
  builtin('3d-car', _viz3d('car', '⑤ 3D 跑车', 30)),
]
export const getBuiltin = (id?: string) => BUILTINS.find((one) => one.id === id)?.viz ?? DEFAULT_VIZ

const child = (kind: string, base: object, bind: object) => ({ type: 'shape', kind, base, bind })

/** For authors of scenes: what groups can do. */
export const DSL_EXAMPLES: readonly VizDocument[] = [
  {
    name: '万花筒（DSL 示例）',
    clear: null,
    layers: [
      {
        type: 'group',
        mirror: 8,
        base: middle,
        bind: { mirror: to({ var: 'kSeg' }, [6, 16], [6, 16]), rot: to('mid', [0, 90]) },
        layers: [
          ...[
            { y: 0.1, hue: 300 },
            { y: -0.1, hue: 220 },
          ].map((own) =>
            child(
              'line',
              { x: 0.22, len: 0.34, width: 2.6, alpha: 0.95, ...own },
              { len: to('bass', [0.16, 0.44]) },
            ),
          ),
          child(
            'circle',
            { x: 0.4, y: 0, r: 0.045, hue: 180, alpha: 0.9 },
            { r: to('treble', [0.025, 0.085]) },
          ),
          child(
            'poly',
            { x: 0.16, y: 0, r: 0.05, sides: 3, hue: 60, alpha: 0.7 },
            { r: to('level', [0.03, 0.08]) },
          ),
        ],
      },
    ],
  },
  {
    name: '时空隧道（DSL 示例）',
    clear: null,
    layers: Array.from({ length: 8 }, (_, i) => ({
      type: 'group',
      polar: { r0: 0.012, r1: 0.46 },
      base: middle,
      bind: { rot: to('mid', [18 * i, 18 * i + 140]) },
      layers: [
        {
          ...child(
            'poly',
            { x: 0, y: i / 7, r: 0, sides: 6, hue: 200 + 18 * i, alpha: 0.28 + (0.6 * i) / 7 },
            { r: to({ band: [5 * i, 5 * i + 4] }, [0.008, 0.04]) },
          ),
          blend: 'lighter',
        },
      ],
    })),
  },
]

/** A document that an import takes, to start one's own from. */
export const sampleMod = (name?: string) => ({
  mod: 'qz-dj',
  type: 'spec',
  name: name || '自定义示例',
  meta: null,
  config: { shape: 'custom', viz: DEFAULT_VIZ },
})
