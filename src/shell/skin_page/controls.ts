import { paintSwitch, setSlider, setText } from '../../core/controls'
import { copyOf, part } from '../../core/markup'
import { setStatus } from '../../core/status/status'
import { _skinApply, _skinPhotoPick, forgetPhoto } from '../../skins/background'
import { _skinMetaCurrent, type SkinControl, type SkinGroup, tuneSkin } from '../../skins/packs'
import { _skinCfg } from '../../skins/skin_config'
import { _hexToHue, _hueToHex, asHex } from './hue'

// The branches that the worn skin declares. Every control reads and writes a value of the skin configuration.

type Summary = () => void
let summaries: Summary[] = []
/** Writes beside each branch what is set in it. */
export const _skinDynSummaryRefresh = () => {
  for (const refresh of summaries) refresh()
}
/** Paints the photo's buttons: the photo can come and go without them. */
export let _skinReflect = () => {}

export function _skinBuildControls() {
  summaries = []
  _skinReflect = () => {}
  part('#skTreeDyn').replaceChildren(..._skinMetaCurrent().flatMap(makeBranch))
  _skinDynSummaryRefresh()
}

function makeBranch({ g, c }: SkinGroup) {
  const head = copyOf('skinParts', '.tn1')
  const rows = copyOf('skinParts', '.tn2')
  part('span', head).textContent = g
  rows.append(...c.map((control) => MAKERS.get(String(control[2]))?.(control) ?? ''))
  summaries.push(() => {
    const texts = c.map(summary).filter(Boolean)
    setText(head.querySelector('.val'), texts.slice(0, 3).join(' · ') + (texts.length > 3 ? ' …' : ''))
  })
  return [head, rows]
}

function summary([key, label, type, , , step]: SkinControl) {
  const value = _skinCfg[key]
  switch (type) {
    case 'bool':
    case 'toggle':
      return `${label} ${value ? '开' : '关'}`
    case 'range':
      return `${label} ${(Number(value) || 0).toFixed(String(step).includes('.') ? 2 : 0)}`
    case 'photo':
      return `${label} ${value ? '已设置' : '无'}`
    case 'color':
      return label
    default:
      return ''
  }
}

function set(key: string, value: unknown) {
  tuneSkin({ [key]: value })
  if (key === 'bgOp' || key === 'bgImg') _skinApply()
}

/** By the type that a skin's document names: a map, since that may be any word. */
const MAKERS = new Map<string, (control: SkinControl) => HTMLElement>([
  ['bool', makeSwitch],
  ['toggle', makeSwitch],
  ['range', makeRange],
  ['text', makeText],
  ['url', makeText],
  ['photo', makePhoto],
  ['color', makeColor],
])

function makeSwitch([key, label]: SkinControl) {
  const row = copyOf('skinParts', '.sk-bool')
  const button = part('.switch', row)
  part('span', row).textContent = label || key
  button.title = label || key
  const paint = () => paintSwitch(button, !!_skinCfg[key])
  row.onclick = () => {
    set(key, !_skinCfg[key])
    paint()
  }
  paint()
  return row
}

function makeRange([key, label, , ...limits]: SkinControl) {
  const row = copyOf('skinParts', '.sk-range')
  const slider = part<HTMLInputElement>('input', row)
  const [low = 0, high = 0, given = 0] = limits.map((limit) => Number(limit) || 0)
  const step = given || Math.max(0.01, Math.abs(high - low) / 100)
  Object.assign(slider, { min: low, max: high, step, ariaLabel: label || key })
  part('span', row).textContent = label || key
  const paint = () => {
    const value = Number(_skinCfg[key]) || 0
    setSlider(slider, value)
    setText(part('output', row), value.toFixed(step < 1 ? 2 : 0))
  }
  slider.oninput = () => {
    set(key, Number(slider.value))
    paint()
  }
  paint()
  return row
}

function makeText([key, label]: SkinControl) {
  const row = copyOf('skinParts', '.sk-text')
  const field = part<HTMLInputElement>('input', row)
  Object.assign(field, { placeholder: label, ariaLabel: label || key, value: _skinCfg[key] ?? '' })
  field.onchange = () => {
    set(key, field.value.slice(0, 300))
    if (key === 'bgImg') setStatus(field.value ? '🎨 背景图片已应用' : '🎨 已取消背景图片')
  }
  return row
}

function makePhoto([key]: SkinControl) {
  const row = copyOf('skinParts', '.sk-photo')
  const [pick, clear] = row.querySelectorAll('button')
  if (!pick || !clear) return row
  const paint = () => {
    const isSet = !!_skinCfg[key]
    setText(pick, isSet ? '更换照片' : '选择照片')
    clear.hidden = !isSet
    setText(row.querySelector('.val'), isSet ? '已设置' : '未设置（不显示背景图）')
    _skinDynSummaryRefresh()
  }
  pick.onclick = async () => {
    const value = await _skinPhotoPick()
    if (value) set(key, value)
    paint()
  }
  clear.onclick = () => {
    set(key, '')
    void forgetPhoto()
    setStatus('🎨 已取消背景照片')
    paint()
    pick.focus({ preventScroll: true })
  }
  _skinReflect = paint
  paint()
  return row
}

function makeColor([key, label]: SkinControl) {
  const row = copyOf('skinParts', '.sk-color')
  const [chooser, slider] = row.querySelectorAll('input')
  if (!chooser || !slider) return row
  part('span', row).textContent = label || key
  chooser.ariaLabel = slider.ariaLabel = label || key
  const show = (color: string) => {
    chooser.value = asHex(color)
    part('.sk-slot', row).style.setProperty('--c', chooser.value)
  }
  slider.oninput = () => {
    const color = _hueToHex(Number(slider.value))
    set(key, color)
    show(color)
  }
  chooser.oninput = () => {
    set(key, asHex(chooser.value))
    show(chooser.value)
    slider.value = String(_hexToHue(chooser.value))
  }
  const color = String(_skinCfg[key] ?? '#ffffff')
  slider.value = String(_hexToHue(color))
  show(color)
  return row
}
