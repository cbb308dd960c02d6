import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { _applyEqPreset, _eqGains, _eqMineNames, _eqMinePut, _eqPreset, startEq } from '../../audio/eq'
import { _peqBands, startPeq } from '../../audio/peq'
import { _dialogClose, _zvDialogEl } from '../../core/dialog/dialog'
import { layerOpen, openLayers } from '../../core/layers'
import { startLayout } from '../../core/layout/layout'
import { part } from '../../core/markup'
import { startStatus } from '../../core/status/status'
import { startKeys } from '../keys'
import { setSettings, startSettings } from '../settings/settings'
import { startTapOutside } from '../tap_outside'
import { _eqShareDecode, _eqShareEncode, _peqShareDecode, _peqShareEncode } from './codes'
import { startEqPanel } from './eq_panel'
import { startPeqPanel } from './peq_panel'
import { startEqShare } from './share'

beforeAll(() => {
  startKeys()
  startTapOutside()
})
beforeEach(() => {
  localStorage.clear()
  for (const start of [startLayout, startStatus, startSettings, startEq, startPeq]) start()
  for (const start of [startEqPanel, startPeqPanel, startEqShare]) start()
})
afterEach(() => {
  _dialogClose()
  window.__zvPeqShare.close()
  window.__zvEqShare.close()
  window.__zvPeq.close?.()
  window.__zvEq.close()
})

const said = () => part('#status').textContent
const track = (i: number) => document.querySelectorAll<HTMLElement>('.eq-track')[i] as HTMLElement
const ten = (...gains: number[]) => Array.from({ length: 10 }, (_, i) => gains[i] ?? 0)

test.for([
  ['zveq1: 1, 2 ,3,4,5,6,7,8,9,10 ', ten(1, 2, 3, 4, 5, 6, 7, 8, 9, 10)],
  ['ZVEQ1:,,,,,,,,,', ten()],
  ['ZVEQ1:15,0.25,-0.25,-99,.5,1.,0,0,0,0', ten(10, 0.5, 0, -10, 0.5, 1)],
  ['ZVEQ1:1,2,3,4,5,6,7,8,9', null],
  ['ZVEQ1:1,2,3,4,5,6,7,8,9,10,1', null],
  ['ZVEQ1:1e1,0,0,0,0,0,0,0,0,0', null],
  ['ZVEQ1:+1,0,0,0,0,0,0,0,0,0', null],
  ['ZVEQ1:1 2,0,0,0,0,0,0,0,0,0', null],
  [`ZVEQ1:${'9'.repeat(400)},0,0,0,0,0,0,0,0,0`, null],
  ['ZVEQ1 :0,0,0,0,0,0,0,0,0,0', null],
  [null, null],
] as const)('the code %s', ([code, gains]) => expect(_eqShareDecode(code)).toEqual(gains))

test('codes of the five free bands', () => {
  const flat = 'ZVPEQ1:60,1,0;230,1,0;910,1,0;3600,1,0;14000,1,0'
  expect(_peqShareEncode()).toBe(flat)
  expect(_peqShareEncode([{ f: 1000.5, q: 2.34, g: -0.2 }])).toBe(`ZVPEQ1:1000.5,2.3,0${';60,1,0'.repeat(4)}`)
  const read = _peqShareDecode('zvpeq1:5,0.1,20;,,;910,1,0;3600,1,0;14000,1,0')
  expect(read?.slice(0, 2)).toEqual([
    { f: 20, q: 0.3, g: 12 },
    { f: 20, q: 0.3, g: 0 },
  ])
  for (const wrong of [`${flat};`, flat.replace('60,1,0', '60,1'), _eqShareEncode()])
    expect(_peqShareDecode(wrong)).toBeNull()
})

test('a wrong code changes nothing and stays to be mended; a right one is the curve, also after a reload', async () => {
  _applyEqPreset('rock')
  window.__zvEq.open()
  part('#eqImportBtn').click()
  const area = part<HTMLTextAreaElement>('#zvEqShareOverlay textarea')
  expect(document.activeElement).toBe(area)
  const press = (text: string) => {
    area.value = text
    part('#zvEqShareOverlay .main').click()
    return [_eqPreset, layerOpen('zvEqShareOverlay')]
  }
  expect(press('ZVEQ1:1,2')).toEqual(['rock', true])
  expect(said()).toContain('分享码无效')
  expect(press('ZVEQ1:-1.5,0,0,0,0,0,0,0,0,7')).toEqual(['custom', false])
  startEq()
  expect(_eqGains()).toEqual(ten(-1.5, 0, 0, 0, 0, 0, 0, 0, 0, 7))
  expect(part('#eqBands b').textContent).toBe('-1.5')
})

test.for([false, true])('a slider follows the finger; forced landscape: %s', (turned) => {
  document.documentElement.classList.toggle('rot90', turned)
  _applyEqPreset('rock')
  window.__zvEq.open()
  const el = track(5)
  el.setPointerCapture = () => {}
  const { left, right, top, width, height } = el.getBoundingClientRect()
  /** `share` of the thumb's way, from the end with +10 dB. */
  const at = (type: string, share: number) => {
    const way = (size: number) => 13 + (size - 26) * share
    const clientX = turned ? right - way(width) : left + width / 2
    const clientY = turned ? top + height / 2 : top + way(height)
    el.dispatchEvent(new PointerEvent(type, { clientX, clientY, bubbles: true }))
    return _eqGains()[5]
  }
  const gains = [at('pointerdown', 0.25), at('pointermove', 0.9), at('pointermove', -3), at('pointerup', 0)]
  expect(gains).toEqual([5, -8, 10, 10])
  expect(_eqGains().slice(0, 5)).toEqual([4, 5, 3, 1, -1])
  const thumb = part('.eq-thumb', el).getBoundingClientRect()
  expect(Math.abs(turned ? thumb.right - right : thumb.top - top)).toBeLessThan(1)
})

test('keys move a band and go round; one Escape closes one layer', async () => {
  setSettings(true)
  part('#eqRow').click()
  track(9).focus()
  await userEvent.keyboard('{ArrowUp}{PageUp}{ArrowRight}{PageDown}{ArrowLeft}{Home}')
  expect(_eqGains()).toEqual(ten(-2))
  part('#eqPeqBtn').click()
  const [, importing] = document.querySelectorAll<HTMLElement>('#zvPeqOverlay .btn')
  importing?.click()
  const open: string[][] = [[...openLayers()]]
  for (let i = 0; i < 4; i++) {
    await userEvent.keyboard('{Escape}')
    open.push([...openLayers()])
  }
  const all = ['zvPeqShareOverlay', 'zvPeqOverlay', 'eqPanel', 'settingsPanel']
  expect(open).toEqual([0, 1, 2, 3, 4].map((i) => all.slice(i)))
})

test('a frequency shows what was made of it, and an import shows at once', async () => {
  window.__zvPeq.show?.()
  const field = part<HTMLInputElement>('#zvPeqOverlay [type=number]')
  for (const [typed, made] of [
    ['25000', '20000'],
    ['', '20'],
    ['1000.5', '1000.5'],
  ] as const) {
    field.focus()
    field.value = typed
    field.dispatchEvent(new Event('change'))
    expect([field.value, _peqBands[0]?.f]).toEqual([made, Number(made)])
  }
  field.blur()
  window.__zvPeqShare.apply([{ f: 80, q: 2, g: 3.5 }])
  expect(part('#zvPeqOverlay .pq-band').textContent?.replace(/\s+/g, '')).toBe('#1HzQ2.0G+3.5dB')
  expect([field.value, part('#eqPeqBtn').matches('.on')]).toEqual(['80', true])
})

test('a long press asks once whether to delete a curve and never applies it', () => {
  vi.useFakeTimers()
  _eqMinePut('夜里', ten(3))
  _applyEqPreset('jazz')
  setSettings(true)
  window.__zvEq.open()
  const chip = part('#eqMineList .chip')
  const fire = (type: string, on: Element = chip) =>
    on.dispatchEvent(new PointerEvent(type, { bubbles: true, cancelable: true }))
  fire('pointerdown')
  vi.advanceTimersByTime(500)
  fire('contextmenu')
  const asked = _zvDialogEl
  vi.advanceTimersByTime(500)
  fire('contextmenu')
  expect([!!asked, _zvDialogEl === asked]).toEqual([true, true])
  fire('pointerup')
  fire('click')
  fire('click', document.body) // where a mouse lets go once the question lies over the chip
  expect([_eqPreset, !!_zvDialogEl, openLayers()]).toEqual(['jazz', true, ['eqPanel', 'settingsPanel']])
  _dialogClose()
  fire('pointerdown')
  fire('pointerup')
  fire('click')
  expect([_eqPreset, _eqGains()]).toEqual(['custom', ten(3)])
  vi.useRealTimers()
})

test('a curve is saved under its name, without blanks around it', async () => {
  _applyEqPreset('bass')
  window.__zvEq.open()
  part('#eqMineSave').click()
  const field = window.__zvEqMineUI.input() as HTMLInputElement
  expect(field.value).toBe('我的预设 1')
  field.value = '   '
  await userEvent.keyboard('{Enter}')
  expect([said(), _eqMineNames()]).toEqual(['⚠ 名字不能为空', []])
  field.value = ' 车里 '
  await userEvent.keyboard('{Enter}')
  expect([_eqMineNames(), part('#eqMineList .chip').textContent]).toEqual([['车里'], '车里'])
})
