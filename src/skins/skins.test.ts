import { beforeEach, expect, test } from 'vitest'
import { hooks } from '../core/hooks'
import { startStatus } from '../core/status/status'
import { storedJson } from '../core/store'
import { playStateChanged } from '../songs/events'
import { _avOffSec, _specCfg, setSpec, shapeChanged, startSpectrumConfig } from '../spectrum/config'
import { _skinCfg, _skinCfgPublic, _skinSave, startSkinConfig } from './skin_config'
import { _specFormApply, _specModCurrentForm, type Scene, startSpectrumForms } from './spectrum_forms'

const keep = (key: string, value: unknown) => localStorage.setItem(key, JSON.stringify(value))

beforeEach(() => {
  localStorage.clear()
  hooks.packForms = undefined
})

test("the stars' old speed is taken over once, not again when the user sets the default speed", () => {
  keep('zv_speccfg', { starSpeed: 0.5, bpmFollow: 0.9 })
  startSkinConfig()
  expect(_skinCfg).toMatchObject({ meteorSpeed: 0.5, meteorFollow: 0.9 })
  _skinSave({ meteorSpeed: 0.18 })
  startSkinConfig()
  expect(_skinCfg.meteorSpeed).toBe(0.18)
})

test("a pack's variables are kept, a picture of this device stays on it", () => {
  keep('zv_skin', { segments: 7, bgImg: 'IDB:skinbg' })
  startSkinConfig()
  expect(_skinCfg).toMatchObject({ segments: 7, bgImg: 'IDB:skinbg', lyStageLines: 5 })
  expect(_skinCfgPublic()).toMatchObject({ segments: 7, bgImg: '' })
  expect(_skinCfgPublic()).not.toHaveProperty('react')
})

test.each<[string, object, object]>([
  ['a scene that became a shape', { vizId: '3d-robot' }, { shape: '3d-bars', vizId: '', viz: null }],
  ['a scene that is gone', { vizId: 'ring-pulse' }, { shape: 'mirror', vizId: '', viz: null }],
  ['a scene that a pack brings', { vizId: 'waves' }, { shape: 'custom', vizId: 'waves' }],
  ['an imported scene', { vizId: '', viz: { layers: [] } }, { shape: 'custom', viz: { layers: [] } }],
])('%s', (_name, chosen, found) => {
  hooks.packForms = () => [{ v: 'waves', label: 'Waves' }]
  keep('zv_speccfg', { shape: 'custom', ...chosen })
  startSpectrumConfig()
  startSpectrumForms()
  expect(_specCfg).toMatchObject(found)
  expect(storedJson('zv_speccfg', {})).toMatchObject(found)
})

test('a chosen form is drawn, stored and told', () => {
  const scene: Scene = { layers: [{}] }
  hooks.packForms = () => [{ v: 'waves', label: '海浪', viz: scene }]
  startSpectrumConfig()
  let told = 0
  const off = shapeChanged.on(() => told++)
  _specFormApply('waves')
  expect(_specCfg).toMatchObject({ shape: 'custom', vizId: 'waves' })
  expect(_specCfg.viz).toBe(scene)
  expect(_specModCurrentForm().label).toBe('海浪')
  _specFormApply('bars')
  _specFormApply('bars')
  expect(_specModCurrentForm()).toEqual({ v: 'bars', label: 'LED 频谱' })
  expect(told).toBe(2)
  off()
})

test('an old offset is dropped once, and the next play tells', async () => {
  startStatus()
  localStorage.setItem('zv_avoff', '40')
  keep('zv_speccfg', { avOffMs: 40 })
  startSpectrumConfig()
  expect(_avOffSec).toBe(0)
  expect(storedJson('zv_speccfg', {})).toMatchObject({ avOffMs: 0 })
  playStateChanged(true)
  await expect.poll(() => document.getElementById('status')?.textContent).toContain('已重置音画校准')
  keep('zv_speccfg', { avOffMs: 60 })
  startSpectrumConfig()
  expect(_avOffSec).toBe(0.06)
})

test('what another tab chose is not undone by the next change here', () => {
  startSpectrumConfig()
  keep('zv_speccfg', { shape: 'ring' })
  dispatchEvent(new StorageEvent('storage', { key: 'zv_speccfg' }))
  setSpec({ gpu: false })
  expect(storedJson('zv_speccfg', {})).toMatchObject({ shape: 'ring', gpu: false })
})
