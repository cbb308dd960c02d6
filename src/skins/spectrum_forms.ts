import { hooks } from '../core/hooks'
import { _specCfg, type SpectrumConfig, setSpec } from '../spectrum/config'

// What the picture of the music can look like, and the controls that the console offers for it.

/** A scene of the mod engine. */
export interface Scene {
  layers: unknown[]
  [field: string]: unknown
}
/** One look of the spectrum: a shape that this program draws itself, or a scene. */
export interface SpectrumForm {
  v: string
  label: string
  viz?: Scene
}

declare module '../core/hooks' {
  interface Hooks {
    /** The forms that the current skin pack offers instead of the built-in ones. */
    packForms(): SpectrumForm[] | undefined
  }
}

/** The styles of the wave that this program draws itself, and their names. Each has its painter in `render/shapes` and its
 *  card in `wave_styles`: the program does not compile without them. */
const WAVE_STYLES = {
  mirror: '镜像波形',
  bars: 'LED 频谱',
  ring: '径向频谱',
  'neon-ring': '霓虹光环',
  '3d-bars': '3D 环塔',
  tunnel: '时空隧道',
  sphere: '声波球体',
  particles: '星尘粒子',
  scope: '胶囊律动',
  liquid: '液态音浪',
  aurora: '极光光束',
  oil: '油彩流体',
  'cover-particles': '封面粒子',
}
export type WaveStyle = keyof typeof WAVE_STYLES

export const _SPEC_MOD_FORMS_BUILTIN = (Object.keys(WAVE_STYLES) as WaveStyle[]).map((v) => ({
  v,
  label: WAVE_STYLES[v],
}))
const _WAVE_CANVAS_SHAPES: ReadonlySet<string> = new Set(Object.keys(WAVE_STYLES))
/** Everything else is a scene. */
export const isWaveStyle = (shape: string): shape is WaveStyle => _WAVE_CANVAS_SHAPES.has(shape)

export function _specFormsCurrent(): readonly SpectrumForm[] {
  const own = hooks.packForms?.()
  return Array.isArray(own) && own.length ? own : _SPEC_MOD_FORMS_BUILTIN
}
const formOf = (v: string) => _specFormsCurrent().find((form) => form?.v === v)

const _specModFormLabel = (v: string) => (isWaveStyle(v) ? WAVE_STYLES[v] : v)

/** The form that the record shows now. */
export function _specModCurrentForm(): SpectrumForm {
  const shape = _specCfg.shape || 'mirror'
  const v = shape === 'custom' ? _specCfg.vizId || shape : shape
  return formOf(v) ?? { v, label: v === 'custom' ? '自定义谱面' : _specModFormLabel(v) }
}

export function _specFormApply(v: string) {
  if (isWaveStyle(v)) return choose(v)
  const scene = formOf(v)?.viz
  if (Array.isArray(scene?.layers)) choose('custom', v, scene)
  else choose('custom')
}
function choose(shape: string, vizId = '', viz: Scene | null = null) {
  setSpec({ shape, vizId, viz })
}

/** Some scenes of earlier versions are shapes now, and some are gone. */
export function startSpectrumForms() {
  const { shape, vizId } = _specCfg
  if (shape !== 'custom' || !vizId) return
  if (vizId === '3d-robot') choose('3d-bars')
  else if (vizId === 'neon-ring') choose('neon-ring')
  else if (!formOf(vizId)) choose('mirror')
}

// The console's controls

type Option = string | number | readonly [value: string | number, label: string]
/** Key, label, type, then smallest, largest and step, or the options and two empty texts, and the unit. */
type MetaControl =
  | readonly [key: string, label: string, type: 'range', min: number, max: number, step: number, unit: string]
  | readonly [
      key: string,
      label: string,
      type: 'select',
      options: readonly Option[],
      b: '',
      c: '',
      unit: string,
    ]
export interface MetaGroup {
  g: string
  c: readonly MetaControl[]
}

const range = (
  key: keyof SpectrumConfig,
  label: string,
  min: number,
  max: number,
  step: number,
  unit = '',
): MetaControl => [key, label, 'range', min, max, step, unit]
const select = (
  key: keyof SpectrumConfig,
  label: string,
  options: readonly Option[],
  unit = '',
): MetaControl => [key, label, 'select', options, '', '', unit]

/** Calibration and analysis: they belong to the device and its user, and no mod sets them. */
export const _SPEC_META_SYS: readonly MetaGroup[] = [
  { g: '频谱线延时', c: [range('avOffMs', '频谱线延时', -300, 300, 5, 'ms')] },
  {
    g: '频段分界',
    c: [range('cutLow', '低/中分界', 0.05, 0.3, 0.01), range('cutMid', '中/高分界', 0.25, 0.6, 0.01)],
  },
  {
    g: '采样 · 帧率 · FFT',
    c: [
      select('frameRate', '帧率上限', [30, 45, 60], 'fps'),
      select('fftSize', 'FFT 窗口', [512, 1024, 2048, 4096]),
      range('analyserSmooth', 'FFT 平滑', 0, 0.9, 0.01),
    ],
  },
  {
    g: '频谱映射 · 静音门',
    c: [
      range('gamma', 'Gamma', 0.3, 1.5, 0.01),
      range('tilt', '高频倾斜', 0, 2.5, 0.01),
      range('runDecay', '基准回退', 0.9, 0.9999, 0.0001),
      range('gateLow', '静音门·低', -90, -50, 1, 'dB'),
      range('gateHigh', '静音门·高', -90, -30, 1, 'dB'),
      range('gateAttack', '门·进攻', 0.02, 1, 0.01),
      range('gateRelease', '门·回退', 0.02, 1, 0.01),
    ],
  },
  { g: '整体灵敏度', c: [range('sens', '整体灵敏度', 0.5, 3, 0.05)] },
]
export const _SPEC_SYS_KEYS: readonly string[] = _SPEC_META_SYS.flatMap(({ c }) => c.map(([key]) => key))

/** The look, as the built-in spectrum mod offers it. */
export const _SPEC_MOD_META_BUILTIN: readonly MetaGroup[] = [
  {
    g: '布局 · 位置 · 宽度（Mod）',
    c: [
      range('centerY', '中心位置', 0.3, 0.7, 0.01),
      range('marginX', '左右边距', 0, 0.25, 0.01),
      range('lineWidth', '线条宽度', 0.5, 5, 0.1),
      range('glow', '辉光', 0, 3, 0.05),
    ],
  },
  {
    g: '中高低音最高点（Mod）',
    c: [
      range('ampLow', '低音最高点', 0.1, 0.6, 0.01),
      range('ampMid', '中音最高点', 0.05, 0.45, 0.01),
      range('ampHigh', '高音最高点', 0.03, 0.35, 0.01),
    ],
  },
  {
    g: '进攻 · 回退（Mod）',
    c: [range('attack', '线·进攻速度', 0.05, 1, 0.01), range('release', '线·回退速度', 0.05, 1, 0.01)],
  },
]

/** The limits that imported values are held to: every control above, and the shapes that an import may choose. */
export const _SPEC_META: readonly MetaGroup[] = [
  {
    g: '形态',
    c: [
      select('shape', '频谱形态', [
        ['mirror', '镜像波形'],
        ['bars', '柱状频谱'],
        ['ring', '环形律动'],
        ['custom', '自定义 Mod'],
      ]),
    ],
  },
  ..._SPEC_META_SYS,
  ..._SPEC_MOD_META_BUILTIN,
]
