import { beforeEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { startElement } from '../../audio/element'
import { _spectrumOn, setSpectrumOn } from '../../audio/spectrum_mode'
import { layerOpen } from '../../core/layers'
import { startLayout } from '../../core/layout/layout'
import { part } from '../../core/markup'
import { startStatus } from '../../core/status/status'
import { startRows } from '../../shell/settings/rows'
import { _SPEC_DEFAULT, _specCfg, setSpec, startSpectrumConfig } from '../../spectrum/config'
import { startWaveStyles } from './wave_styles'

beforeEach(() => {
  localStorage.clear()
  startStatus()
  startElement()
  startLayout()
  startSpectrumConfig()
  setSpectrumOn(true)
  startWaveStyles()
  startRows()
})
const value = () => part('#waveVal').textContent
const marked = () =>
  [...document.querySelectorAll<HTMLElement>('.wv-card-it.on')].map(({ dataset }) => dataset.v)

test('a card chooses the style and keeps the panel open; the row tells it', async () => {
  part('#waveRow .set-go').click()
  expect(layerOpen('wavePanel')).toBe(true)
  await userEvent.keyboard('{End}{ArrowLeft}{Enter}')
  expect([_specCfg.shape, value(), marked()]).toEqual(['oil', '油彩流体', ['oil']])
  expect(layerOpen('wavePanel')).toBe(true)
  part('#waveClose').click()
  expect(layerOpen('wavePanel')).toBe(false)
})

test('the switch in the row does not open the panel', () => {
  part('#spectrumBtn').click()
  expect([_spectrumOn, layerOpen('wavePanel'), part('#waveOnBtn').textContent]).toEqual([
    false,
    false,
    '已关闭',
  ])
})

test('whoever changes the style, the row follows', () => {
  part('#waveRow .set-go').click()
  setSpec({ ..._SPEC_DEFAULT, shape: 'ring' })
  expect([value(), marked()]).toEqual(['径向频谱', ['ring']])
  setSpec({ shape: 'custom', vizId: '' })
  expect([value(), marked()]).toEqual(['自定义谱面', []])
})

test('a style that cannot show yet is kept, and the reason stays in sight', () => {
  setSpectrumOn(false)
  part('#waveRow .set-go').click()
  part('.wv-card-it[data-v="ring"]').click()
  expect([_specCfg.shape, _spectrumOn]).toEqual(['ring', false])
  expect(part('#status').textContent).toContain('请先添加歌曲')
})
