import {
  _peqActive,
  _peqBands,
  _peqReset,
  _peqSet,
  flushPeq,
  type PeqBand,
  peqChanged,
} from '../../audio/peq'
import { setSlider, setText } from '../../core/controls'
import { copyOf, part } from '../../core/markup'
import { setStatus } from '../../core/status/status'
import { makeCurve } from './curve'
import { makeOverlay } from './overlay'

/** What one band does to a tone, dB. */
function bell({ f, q, g }: PeqBand, tone: number) {
  const a = 10 ** (g / 40)
  const w = tone / f
  const off = (1 - w * w) ** 2
  return 10 * Math.log10((off + ((a * w) / q) ** 2) / (off + (w / (a * q)) ** 2))
}

/** The curve has a point at each of these, 20 Hz to 20 kHz. */
const TONES = Array.from({ length: 81 }, (_, i) => 20 * 1000 ** (i / 80))
const curvePoints = () =>
  TONES.map(
    (tone, i) => [i / 0.8, _peqBands.reduce((sum, band) => sum + bell(band, tone), 0) * -3.6] as const,
  )

const inputs = (row: Element) => [...row.querySelectorAll('input')] as [Input, Input, Input]
type Input = HTMLInputElement

function makeRow(i: number) {
  const row = copyOf('peqBandMarkup')
  row.ariaLabel = `第 ${i + 1} 段`
  part('b', row).textContent = `#${i + 1}`
  const [f, q, g] = inputs(row)
  f.onchange = () => {
    _peqSet(i, { f: Number(f.value) })
    f.value = String(_peqBands[i]?.f)
  }
  f.onkeydown = (e) => {
    if (e.key !== 'Enter') return
    e.preventDefault()
    f.blur()
  }
  q.oninput = () => _peqSet(i, { q: Number(q.value) })
  g.oninput = () => _peqSet(i, { g: Number(g.value) })
  return row
}

function paintRow(row: Element, band: PeqBand) {
  const [f, q, g] = inputs(row)
  const [qText, gText] = row.querySelectorAll('span.num')
  if (f !== document.activeElement) f.value = String(band.f)
  setSlider(q, band.q)
  setSlider(g, band.g)
  setText(qText ?? null, band.q.toFixed(1))
  setText(gText ?? null, `${band.g > 0 ? '+' : ''}${band.g.toFixed(1)} dB`)
  row.classList.toggle('on', band.g !== 0)
}

/** Shows on its button whether the bands act. */
function _peqPaintChip() {
  const chip = part('#eqPeqBtn')
  chip.classList.toggle('on', _peqActive())
  chip.title = _peqActive() ? '参数均衡：已启用（有非零增益）' : '参数均衡：全平（透明）'
}

let paint = () => {}

export function startPeqPanel() {
  const { open, close } = makeOverlay('zvPeqOverlay', 'peqMarkup', () => {
    paint = () => {}
    flushPeq()
  })
  const show = () =>
    open((layer) => {
      const curve = makeCurve()
      part('.stage', layer).append(curve.el)
      const rows = _peqBands.map((_, i) => makeRow(i))
      part('.even', layer).before(...rows)
      paint = () => {
        for (const [i, band] of _peqBands.entries()) if (rows[i]) paintRow(rows[i], band)
        curve.paint(curvePoints())
      }
      paint()
      const acts = [
        () => window.__zvPeqShare.show('share'),
        () => window.__zvPeqShare.show('import'),
        () => {
          _peqReset()
          close()
          setStatus('🎛 参数均衡已归零（5 段全平）')
        },
        close,
      ]
      for (const [i, button] of layer.querySelectorAll('button').entries()) button.onclick = acts[i] ?? null
      return part('.mid', layer)
    })
  Object.assign(window.__zvPeq, { show, close, paint: _peqPaintChip })
  part('#eqPeqBtn').onclick = show
  peqChanged.on(() => {
    _peqPaintChip()
    paint()
  })
  _peqPaintChip()
}
