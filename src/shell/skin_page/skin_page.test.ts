import { beforeEach, expect, test } from 'vitest'
import { startLayout } from '../../core/layout/layout'
import { part } from '../../core/markup'
import { startStatus } from '../../core/status/status'
import { storedJson } from '../../core/store'
import { addSkinPack, startSkinPacks } from '../../skins/packs'
import { _skinCfg } from '../../skins/skin_config'
import { addSpecMod } from '../../skins/spectrum_mods'
import { _specCfg, startSpectrumConfig } from '../../spectrum/config'
import { startSettings } from '../settings/settings'
import { _scFmt } from './console'
import { _hexToHue, _hueToHex } from './hue'
import { setSkin, startSkinPage } from './skin_page'

beforeEach(() => {
  localStorage.clear()
  startStatus()
  startLayout()
  startSpectrumConfig()
  startSkinPacks()
  startSettings()
  startSkinPage()
  setSkin(true)
})

const headOf = (name: string) =>
  [...document.querySelectorAll<HTMLElement>('#skinPanel :is(.tn1, .sc-fold-h)')].find((head) =>
    head.textContent?.startsWith(name),
  ) as HTMLElement
const boxOf = (name: string) => headOf(name).nextElementSibling as HTMLElement
const slide = (slider: HTMLInputElement | undefined, value: number) => {
  if (slider) slider.value = String(value)
  slider?.dispatchEvent(new Event('input', { bubbles: true }))
}

test('a control changes the look at once, and what is stored when it rests', async () => {
  const branch = headOf('背景 · 星空流星')
  branch.click()
  boxOf('背景 · 星空流星').querySelectorAll<HTMLElement>('.switch')[1]?.click()
  slide(boxOf('背景 · 星空流星').querySelector('input') ?? undefined, 0.25)
  expect(_skinCfg).toMatchObject({ meteor: false, meteorSpeed: 0.25 })
  expect(localStorage.getItem('zv_skin')).toBeNull()
  expect(branch.querySelector('.val')?.textContent).toBe('星空 开 · 流星 关 · 星空速度 0.25')
  await expect.poll(() => storedJson('zv_skin', {})).toMatchObject({ meteorSpeed: 0.25 })
  const [, hue] = boxOf('歌词样式').querySelectorAll('input')
  expect(hue?.value).toBe('214')
  slide(hue, 0)
  expect(_skinCfg.lyColor).toBe('#f25a5a')
})

test("a stranger's controls are text, and what cannot be read is passed over", () => {
  const name = '<b id="bold">x</b>'
  const c = [
    ['stars', name, 'select', null],
    ['bgOp', name, '__proto__'],
    ['meteor', name, 'bool'],
  ] as const
  addSkinPack({ id: 's1', name, config: {}, meta: [{ g: name, c }] })
  const odd = [7, ['palette', name, 'palette', ['neon', 'odd']], ['attack', name, 'select', null]]
  addSpecMod({ id: 'm1', name, config: {}, meta: [{ g: name, c: odd }, { g: 'empty' }] as never })
  part('#skSelBtn').click()
  expect(document.querySelector('#bold')).toBeNull()
  expect(part('#skCurName').textContent).toBe(name)
  expect(part('#skTreeDyn .tn1 span').textContent).toBe(name)
  const swatches = boxOf(`${name}（当前 Mod）`).querySelectorAll<HTMLElement>('.sc-pal button')
  swatches[1]?.click()
  expect(_specCfg.palette).toBe('odd')
})

test('what another tab changes shows at once, and leaves the open groups open', () => {
  const name = '布局 · 位置 · 宽度'
  headOf(name).click()
  const before = boxOf(name)
  localStorage.setItem('zv_speccfg', JSON.stringify({ ..._specCfg, centerY: 0.3 }))
  dispatchEvent(new StorageEvent('storage', { key: 'zv_speccfg' }))
  expect([boxOf(name).hidden, headOf(name).ariaExpanded]).toEqual([false, 'true'])
  expect(boxOf(name).textContent).not.toBe(before.textContent)
})

test('deleting a preset takes two taps, with nothing between them', () => {
  part('#skPreFoldH').click()
  part('#skPreSave').click()
  const remove = part('#skPreDel')
  remove.click()
  part('#skPreName').click()
  expect(remove.textContent).toBe('删除')
  remove.click()
  expect(part('#skPreCurV').textContent).toBe('预设1')
  remove.click()
  expect(part('#skPreCurV').textContent).toBe('官方：DJ / 标准 / 轻音乐')
})

test('numbers of the console and colours of the hue slider', () => {
  const numbers = [
    [-120, 5, 'ms'],
    [0.6, 0.01, ''],
    [0.995, 0.0001, ''],
    [1.6, 0.1, ''],
  ] as const
  expect(numbers.map(([value, step, unit]) => _scFmt(value, step, unit))).toEqual([
    '-120ms',
    '0.60',
    '0.9950',
    '1.6',
  ])
  expect([0, 60, 120, 240, 360].map(_hueToHex)).toEqual([
    '#f25a5a',
    '#f2f25a',
    '#5af25a',
    '#5a5af2',
    '#f25a5a',
  ])
  expect(['#cee2fc', 'F0F', '#ff00ff', '#fff', '#808080'].map(_hexToHue)).toEqual([214, 0, 300, 0, 0])
})
