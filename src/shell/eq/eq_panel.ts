import {
  _applyEqPreset,
  _EQ_MAX,
  _EQ_MIN,
  _EQ_PRESETS,
  _eqApplyCustom,
  _eqBypass,
  _eqCustom,
  _eqGainAt,
  _eqGains,
  _eqNodes,
  _eqPre,
  _eqPreAuto,
  _eqPreDb,
  _eqPreManual,
  _eqPreset,
  _eqSetBand,
  _eqSetBypass,
  _eqSetPre,
  _eqSetPreAuto,
  eqChanged,
} from '../../audio/eq'
import { peqChanged } from '../../audio/peq'
import { spectrumModeChanged, throughGraph } from '../../audio/spectrum_mode'
import { paintChosen, setSlider, setText } from '../../core/controls'
import { copyOf, part } from '../../core/markup'
import { pointIn } from '../../core/page'
import { whenAtRest } from '../../core/page_life'
import { _TV_MODE, hasRemote } from '../../core/platform/platform'
import { slide } from '../../core/slide'
import { setStatus } from '../../core/status/status'
import { clamp } from '../../core/text'
import { makePopUp, type PopUp } from '../pop_up'
import { openRow } from '../settings/row'
import { makeCurve } from './curve'
import { paintMine, startSavedCurves } from './saved_curves'

const LABELS: Record<string, string> = {
  off: '平直',
  pop: '流行',
  rock: '摇滚',
  edm: '电子',
  vocal: '人声',
  bass: '低音',
  jazz: '爵士',
  classical: '古典',
  dance: '舞曲',
  loudness: '响度',
  treble: '高音',
  custom: '自定义',
}
const PRESETS = [...Object.keys(_EQ_PRESETS), 'custom']
const FREQ = ['31', '62', '125', '250', '500', '1k', '2k', '4k', '8k', '16k']
const STEP = 0.5
/** Half the thumb: so far from its end of the track its middle stays. */
const END = 13

const label = () => LABELS[_eqPreset] ?? '平直'
const rowText = () => (_eqBypass ? '旁路' : label())
/** While the song plays natively no equaliser is in its way. */
const heard = throughGraph
const effect = () => (_eqPreset === 'off' ? '直通' : heard() ? '实时生效' : '关闭后台播放后生效')

/** +3, -2.5, 0 */
function fmt(db: number) {
  const whole = Math.round(db)
  const text = Math.abs(db - whole) < 0.01 ? String(whole + 0) : db.toFixed(1)
  return db > 0 ? `+${text}` : text
}

let bands: HTMLElement[] = []
const tracks = () => bands.map((band) => part('.eq-track', band))
const curve = { paint: (_: readonly (readonly [number, number])[]) => {} }

function paintBands() {
  for (const [i, band] of bands.entries()) {
    const db = _eqGainAt(i)
    band.style.setProperty('--v', String(db))
    setText(part('b', band), fmt(db))
    const track = part('.eq-track', band)
    track.ariaValueNow = String(db)
    track.ariaValueText = `${fmt(db)} dB`
  }
  curve.paint(bands.map((_, i) => [i * 10 + 5, _eqGainAt(i) * -5]))
}

function paintPresets() {
  setText(part('#eqSub'), _eqBypass ? '旁路中 · A/B 对比，改动不生效' : `${label()} · ${effect()}`)
  part('#eqLive').hidden = !heard()
  for (const chip of part('#eqPresets').children)
    paintChosen(chip, (chip as HTMLElement).dataset.key === _eqPreset)
}

function paintPre() {
  const db = _eqPreDb()
  const slider = part<HTMLInputElement>('#eqPre')
  slider.disabled = _eqPreAuto
  setSlider(slider, Math.max(-12, Math.round(db)))
  setText(part('#eqPreVal'), `${Math.round(db * 10) / 10} dB`)
  paintChosen(part('#eqPreAuto'), _eqPreAuto)
}

function paintBypass() {
  paintChosen(part('#eqBypassBtn'), _eqBypass)
  part('#eqPanel').classList.toggle('bypass', _eqBypass)
  part('#eqBypassBtn').title = _eqBypass
    ? 'EQ 旁路已开：十段 EQ 与参数 EQ 全部失效；点一下恢复'
    : 'EQ 旁路：暂时让十段 EQ 与参数 EQ 全部失效，方便 A/B 对比；曲线不丢'
}

/** Made when somebody sees the panel, or after a while. */
const fill = whenAtRest(() => {
  part('#eqPresets').replaceChildren(...PRESETS.map(makePreset))
  bands = FREQ.map(makeBand)
  const { el, paint } = makeCurve()
  curve.paint = paint
  part('#eqBands').replaceChildren(el, ...bands)
  refresh()
})

function refresh() {
  paintPresets()
  paintBands()
  paintPre()
  paintBypass()
  paintMine()
}

const select = (key: string) => (key === 'custom' ? _eqApplyCustom() : _applyEqPreset(key))

function makePreset(key: string) {
  const chip = document.createElement('button')
  chip.type = 'button'
  chip.className = 'chip'
  chip.dataset.key = key
  chip.textContent = LABELS[key] ?? ''
  chip.onclick = () => {
    select(key)
    setStatus(`🎚 均衡器：${label()}（${effect()}）`)
  }
  return chip
}

function valueFromEvent(track: HTMLElement, e: PointerEvent) {
  const { y, height } = pointIn(track, e)
  const room = Math.max(1, height - 2 * END)
  return Math.round((_EQ_MAX - (clamp(y - END, 0, room) / room) * (_EQ_MAX - _EQ_MIN)) / STEP) * STEP
}

function makeBand(name: string, i: number) {
  const band = copyOf('eqBandMarkup')
  part('span', band).textContent = name
  const track = part('.eq-track', band)
  track.ariaLabel = name
  track.onpointerdown = (e) =>
    slide(e, track, {
      upright: true,
      begin() {
        const before = _eqGainAt(i)
        return () => _eqSetBand(i, before)
      },
      to: (now) => _eqSetBand(i, valueFromEvent(track, now)),
      end: () => setStatus(`🎚 均衡器：自定义 ${_eqCustom.map(fmt).join(' / ')} dB`),
    })
  track.ondblclick = (e) => {
    e.preventDefault()
    _eqSetBand(i, 0)
    setStatus(`🎚 ${name} 已归零`)
  }
  return band
}

function onBandKey(e: KeyboardEvent) {
  const all = tracks()
  const i = all.indexOf(e.target as HTMLElement)
  if (i < 0 || e.ctrlKey || e.metaKey || e.altKey) return
  const now = _eqGainAt(i)
  const gains: Record<string, number> = {
    ArrowUp: now + STEP,
    ArrowDown: now - STEP,
    PageUp: now + 2,
    PageDown: now - 2,
    Home: 0,
    0: 0,
  }
  const to = gains[e.key]
  if (to !== undefined) _eqSetBand(i, to)
  else if (e.key === 'ArrowLeft') beside(i, -1).focus({ preventScroll: true })
  else if (e.key === 'ArrowRight') beside(i, 1).focus({ preventScroll: true })
  else return
  e.preventDefault()
}

/** The bands are a ring. A remote control has no other keys to leave them: there the ends lead on. */
function beside(i: number, step: number) {
  const all = tracks()
  const next = all[i + step]
  if (next) return next
  if (!hasRemote) return all.at(step < 0 ? -1 : 0) as HTMLElement
  return step < 0 ? part('#eqPresets .on') : part('.eq-pre :is(input, button):enabled')
}

let popUp: PopUp | undefined
function open() {
  fill.now()
  popUp?.open()
  document.body.classList.add('eq-open')
}
const close = () => popUp?.close()

const hook = {
  presets: PRESETS,
  labels: LABELS,
  get: () => _eqPreset,
  set: select,
  band: (i: number, db?: number) => (db === undefined ? (_eqGains()[i] ?? null) : _eqSetBand(i, db)),
  bands: () => [..._eqGains()],
  custom: () => [..._eqCustom],
  gains: () => _eqNodes?.map((node) => node.gain.value) ?? null,
  pre: () => ({
    db: _eqPreDb(),
    manual: _eqPreManual,
    auto: _eqPreAuto,
    gain: _eqPre?.gain.value ?? null,
  }),
  setPre(db: number) {
    _eqSetPre(db)
    return true
  },
  setPreAuto: _eqSetPreAuto,
  bypass: (on?: boolean) => (on === undefined ? _eqBypass : _eqSetBypass(on)),
  refresh,
  open,
  close,
}
declare global {
  interface Window {
    __zvEq: typeof hook
    __zvEqClose(): void
  }
}

export function startEqPanel() {
  fill()
  part('#eqBands').onkeydown = onBandKey
  if (_TV_MODE) setText(part('#eqHow'), '↑ ↓ 调音 · ← → 换频段')
  startSavedCurves()

  popUp = makePopUp('eqPanel', hasRemote ? '.eq-track' : 'section', () =>
    document.body.classList.remove('eq-open'),
  )
  openRow('eqRow', {
    open,
    text: rowText,
    changed: [eqChanged],
  })
  part('#eqClose').onclick = close
  part('#eqReset').onclick = () => {
    select('off')
    setStatus('🎚 均衡器已重置（直通）')
  }
  const pre = part<HTMLInputElement>('#eqPre')
  pre.oninput = () => {
    _eqSetPre(Number(pre.value))
    setStatus(`🎚 前级：${_eqPreDb()} dB`)
  }
  part('#eqPreAuto').onclick = () => {
    _eqSetPreAuto(!_eqPreAuto)
    setStatus(`🎚 前级自动防削波：${_eqPreAuto ? '开' : '关'}`)
  }
  part('#eqBypassBtn').onclick = () =>
    setStatus(
      _eqSetBypass(!_eqBypass) ? '🎚 EQ 旁路：已旁路 EQ/参数 EQ（A/B 对比）' : '🎚 EQ 旁路已关：恢复曲线',
    )
  for (const event of [eqChanged, peqChanged, spectrumModeChanged]) event.on(refresh)
  window.__zvEq = hook
  window.__zvEqClose = close
}
