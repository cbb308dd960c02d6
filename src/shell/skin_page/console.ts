import { _tnSet, paintChosen, setSlider, setText } from '../../core/controls'
import { copyOf, part } from '../../core/markup'
import { _SPEC_META_SYS, _specFormApply, _specFormsCurrent, type MetaGroup } from '../../skins/spectrum_forms'
import { _specModCurrentMeta, specModChanged } from '../../skins/spectrum_mods'
import {
  _specCfg,
  type SpectrumConfig,
  setSpec,
  shapeChanged,
  specTakenOver,
  tuneSpec,
} from '../../spectrum/config'
import { turn } from './unfold'

// Every value of the spectrum that can be tuned: the device's own groups, then those of the current spectrum mod. The
// mod's may come from a stranger's document, so what cannot be read is passed over.

type Control = readonly unknown[]
const current = (key: string) => (_specCfg as unknown as Record<string, unknown>)[key]
const change = (key: string, value: unknown) => ({ [key]: value }) as Partial<SpectrumConfig>

/** Shapes are chosen from cards, not here. */
const ELSEWHERE = ['shape', 'vizId']

export function _scBuild() {
  const { shape, vizId } = _specCfg
  // Its skin is gone, or has lost it.
  if (shape === 'custom' && vizId && !_specFormsCurrent().some((form) => form?.v === vizId))
    return _specFormApply('mirror')
  const body = part('#skSpecConsole .sc-body')
  body.replaceChildren()
  for (const group of _SPEC_META_SYS) _scAddGroup(body, group)
  for (const { g, c } of _specModCurrentMeta()) _scAddGroup(body, { g: `${g}（当前 Mod）`, c })
}

function _scAddGroup(body: HTMLElement, { g, c }: MetaGroup) {
  const head = copyOf('skinParts', '.sc-fold-h')
  const rows = copyOf('skinParts', '.sc-fold-b')
  part('span', head).textContent = g
  head.onclick = () => turn(head, rows)
  const controls: readonly Control[] = Array.isArray(c) ? c : []
  for (const control of controls) {
    if (!Array.isArray(control) || ELSEWHERE.includes(String(control[0]))) continue
    const type = String(control[2])
    rows.append(
      ...(type === 'seg' || type === 'select' ? makeSelect : type === 'palette' ? makePalette : makeSlider)(
        control,
      ),
    )
  }
  body.append(head, rows)
}

const pair = (option: unknown) => (Array.isArray(option) ? option : [option, option])

function makeSelect([key, label, , given, , , unit]: Control) {
  const row = copyOf('skinParts', '.sc-pick')
  const button = part('.sc-sel-btn', row)
  const list = copyOf('skinParts', '.sc-dd')
  const options: unknown[] = Array.isArray(given) ? given : []
  // The first one tells how all of them are written.
  const named = Array.isArray(options[0])
  const choices = options.map((option) => {
    if (named) return { value: pair(option)[0], text: String(pair(option)[1]) }
    const number = Number(option)
    return { value: Number.isNaN(number) ? option : number, text: `${option}${unit ?? ''}` }
  })
  const paint = (
    now = choices.find(({ value }) => String(value) === String(current(String(key)))) ?? choices[0],
  ) => {
    setText(button, `${now?.text ?? '—'} ▾`)
    for (const [i, choice] of choices.entries()) paintChosen(list.children[i], choice === now)
  }
  part('.sc-lab', row).textContent = String(label)
  list.append(
    ...choices.map((choice) => {
      const option = copyOf('skinParts', '.sc-dd-opt')
      option.textContent = choice.text
      option.onclick = () => {
        setSpec(change(String(key), choice.value))
        paint(choice)
        fold(false)
        button.focus({ preventScroll: true })
      }
      return option
    }),
  )
  const fold = (open: boolean) => {
    list.hidden = !open
    button.setAttribute('aria-expanded', String(open))
  }
  button.onclick = () => fold(!!list.hidden)
  paint()
  return [row, list]
}

function makePalette([key, label, , given]: Control) {
  const row = copyOf('skinParts', '.sc-swatches')
  const swatches = part('.sc-pal', row)
  part('.sc-lab', row).textContent = String(label)
  const paint = () => {
    for (const swatch of swatches.children as HTMLCollectionOf<HTMLElement>) {
      const isNow = swatch.dataset.pal === String(current(String(key)))
      swatch.classList.toggle('active', isNow)
      swatch.setAttribute('aria-pressed', String(isNow))
    }
  }
  for (const [name, text] of (Array.isArray(given) ? given : []).map(pair)) {
    const swatch = document.createElement('button')
    Object.assign(swatch, { type: 'button', title: String(text), ariaLabel: String(text) })
    swatch.dataset.pal = String(name)
    swatch.onclick = () => {
      setSpec(change(String(key), name))
      paint()
    }
    swatches.append(swatch)
  }
  paint()
  return [row]
}

function makeSlider([key, label, , ...rest]: Control) {
  const row = copyOf('skinParts', '.sc-row.tune')
  const slider = part<HTMLInputElement>('input', row)
  const [low, high, step] = rest.map(Number)
  const unit = String(rest[3] ?? '')
  Object.assign(slider, { min: low, max: high, step, ariaLabel: String(label) })
  part('.sc-lab', row).textContent = String(label)
  const say = (value: unknown) => setText(row.querySelector('.sc-v'), _scFmt(value, Number(step), unit))
  const now = current(String(key))
  setSlider(slider, Number(now) || 0)
  say(now)
  slider.oninput = () => {
    const value = Number(slider.value)
    tuneSpec(change(String(key), value))
    setSlider(slider, value)
    say(value)
  }
  return [row]
}

/** As many decimals as the steps can show. */
export function _scFmt(value: unknown, step: number, unit: string) {
  if (typeof value !== 'number') return `${value ?? ''}${unit}`
  if (unit) return `${value}${unit}`
  return value.toFixed(step >= 1 ? 0 : step >= 0.1 ? 1 : step >= 0.001 ? 2 : 4)
}

/** Another tab has changed values. What is unfolded here stays so. */
function takeOver() {
  const heads = () => [...document.querySelectorAll('#skSpecConsole .sc-fold-h')]
  const open = heads().map((head) => head.matches('.open'))
  _scBuild()
  for (const [i, head] of heads().entries()) if (open[i]) _tnSet(head.nextElementSibling as HTMLElement, true)
}

export function startSpectrumConsole() {
  shapeChanged.on(_scBuild)
  specTakenOver.on(takeOver)
  specModChanged.on(_scBuild)
}
