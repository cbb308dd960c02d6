import { beforeEach, expect, test } from 'vitest'
import { idbGet, openDatabase } from '../core/db/db'
import { restoreKept } from '../core/db/kept'
import { pageLeft } from '../core/page_life'
import { startStatus } from '../core/status/status'
import { stored, storedJson } from '../core/store'
import { _specCfg, setSpec, startSpectrumConfig } from '../spectrum/config'
import { _skinApply, _skinImg, _skinOp, _skinPhotoStore } from './background'
import {
  _skinCurrentPack,
  _skinMetaCurrent,
  _skinSwitchCur,
  _skinsAll,
  addSkinPack,
  deleteSkinPack,
  type SkinPack,
  startSkinPacks,
  tuneSkin,
} from './packs'
import { _skPreAll, _skPreApply, savePreset } from './presets'
import { _SKIN_DEFAULT, _skinCfg, _skinSave, skinReplaced } from './skin_config'
import { _specFormApply } from './spectrum_forms'
import { _specModAll, _specModBuiltin, _specModCurrentPack, addSpecMod, chooseSpecMod } from './spectrum_mods'
import { startTakenOff } from './taken_off'

const pack = (id: string, more: Partial<SkinPack> = {}): SkinPack => ({ id, name: id, config: {}, ...more })

beforeEach(() => {
  localStorage.clear()
  startStatus()
  startSpectrumConfig()
  startSkinPacks()
})

test('a skin keeps what is changed while it is worn, its own variables too, after a restart', () => {
  addSkinPack(
    pack('night', {
      config: { lyColor: '#112233', kSeg: 7 },
      meta: [{ g: '片', c: [['kSeg', '片数', 'range', 1, 9, 1]] }],
    }),
  )
  tuneSkin({ kSeg: 5 })
  _skinSwitchCur('default')
  expect(_skinCfg).toEqual(_SKIN_DEFAULT)
  _skinSwitchCur('night')
  tuneSkin({ lyOutline: 0.2 })
  pageLeft()
  startSkinPacks()
  expect(_skinCfg).toMatchObject({ lyColor: '#112233', kSeg: 5, lyOutline: 0.2, stars: true })
  expect(_skinMetaCurrent().map(({ c }) => c[0]?.[0])).toEqual(['kSeg'])
  deleteSkinPack('night')
  expect([_skinCfg, _skinCurrentPack().id, stored('zv_skin_cur')]).toEqual([
    _SKIN_DEFAULT,
    'default',
    'default',
  ])
})

test('another tab wears another skin: so does this one', () => {
  addSkinPack(pack('here'))
  localStorage.setItem('zv_skins', JSON.stringify([pack('there')]))
  localStorage.setItem('zv_skin_cur', 'there')
  let told = 0
  const off = skinReplaced.on(() => told++)
  dispatchEvent(new StorageEvent('storage', { key: 'zv_skin_cur' }))
  expect([told > 0, _skinCurrentPack().id]).toEqual([true, 'there'])
  off()
})

test("a stranger's groups are read with care; what is left of none are the program's own", () => {
  const odd = [
    null,
    { g: 1, c: [] },
    { g: 'x', c: 'y' },
    { g: 'h', c: [['react', '反应', 'bool'], ['__proto__', 'p', 'bool'], 3] },
  ]
  addSkinPack(pack('odd', { meta: odd as never }))
  expect(_skinMetaCurrent()[0]?.g).toBe('背景 · 星空流星')
  addSkinPack(pack('some', { meta: [...odd, { g: '长'.repeat(30), c: [['stars', '星', 'bool']] }] as never }))
  expect(_skinMetaCurrent()).toEqual([{ g: '长'.repeat(24), c: [['stars', '星', 'bool']] }])
})

test('a style of the wave outlives another skin, unless that has forms of its own', () => {
  setSpec({ shape: 'ring' })
  addSkinPack(pack('plain'))
  addSkinPack(pack('own', { specForms: [{ v: 'waves', label: '浪' }] }))
  _skinSwitchCur('plain')
  expect(_specCfg.shape).toBe('ring')
  _skinSwitchCur('own')
  expect(_specCfg.shape).toBe('mirror')
})

test('an improved skin shows its improved scene at once', () => {
  const version = (hue: number) => [{ v: 'star', label: '星', viz: { layers: [{ hue }] } }]
  addSkinPack(pack('first', { specForms: version(1) }))
  _specFormApply('star')
  addSkinPack(pack('second', { specForms: version(2) }))
  expect(_specCfg).toMatchObject({ shape: 'custom', vizId: 'star', viz: { layers: [{ hue: 2 }] } })
  _skinSwitchCur('first')
  expect(_specCfg.viz).toEqual({ layers: [{ hue: 1 }] })
})

test('a scene too large for the storage costs neither the other skins nor the other settings', () => {
  const viz = { layers: ['x'.repeat(6_000_000)] }
  addSkinPack(pack('small', { config: { lyOutline: 0.5 } }))
  expect(
    addSkinPack(pack('big', { config: { lyOutline: 0.9 }, specForms: [{ v: 'w', label: '', viz }] })),
  ).toBe(false)
  tuneSkin({ lyOutline: 0.7 })
  pageLeft()
  expect(_skinsAll().map(({ id, config }) => [id, config.lyOutline])).toEqual([['small', 0.5]])

  expect(setSpec({ shape: 'custom', vizId: '', viz })).toBe(false)
  setSpec({ glow: 2 })
  expect(_specCfg.viz).toBe(viz)
  expect(storedJson('zv_speccfg', {})).toMatchObject({ shape: 'mirror', viz: null, vizId: '', glow: 2 })
  setSpec({ viz: null })
})

test('presets: names, places, and copies that later changes do not reach', () => {
  expect([savePreset(' ').name, savePreset('').name, savePreset('DJ模式').name]).toEqual([
    '预设1',
    '预设2',
    'DJ模式（自建）',
  ])
  _skinSave({ lyOutline: 0.3 })
  setSpec({ glow: 0.2, avOffMs: 40 })
  expect(savePreset('预设1')).toMatchObject({ count: 3, fits: true })
  expect(_skPreApply('轻音乐模式')).toBe(true)
  expect(_specCfg).toMatchObject({ frameRate: 45, palette: 'aurora', avOffMs: 0 })
  _skPreApply('预设1')
  expect([_skinCfg.lyOutline, _specCfg.glow, _specCfg.avOffMs]).toEqual([0.3, 0.2, 40])
  expect(_skPreAll().map(({ name }) => name)).toEqual(['预设1', '预设2', 'DJ模式（自建）'])
  addSkinPack(pack('other'))
  expect([_skPreAll(), _skPreApply('预设1')]).toEqual([[], false])
})

test('a spectrum mod brings its look, never its calibration', () => {
  addSpecMod({ id: 'm1', name: '浪', config: { glow: 2.5, avOffMs: 120 } })
  setSpec({ glow: 1, avOffMs: 10 })
  chooseSpecMod(_specModAll()[0] as never)
  expect([_specCfg.glow, _specCfg.avOffMs, _specModCurrentPack().name]).toEqual([2.5, 10, '浪'])
  localStorage.setItem('zv_specmods', 'null')
  expect(_specModCurrentPack().id).toBe('builtin')
})

test("the built-in mod takes another one's scene away, not the style that the user chose", () => {
  setSpec({ shape: 'custom', vizId: '', viz: { layers: [{}] } })
  chooseSpecMod(_specModBuiltin())
  expect(_specCfg).toMatchObject({ shape: 'mirror', viz: null })
  setSpec({ shape: 'tunnel' })
  chooseSpecMod(_specModBuiltin())
  expect(_specCfg.shape).toBe('tunnel')
})

test('what brought the page down is off at the next start', async () => {
  await openDatabase()
  await restoreKept()
  const scene = { layers: [{}] }
  const start = async (notes: object) => {
    localStorage.setItem('zv_trials', JSON.stringify(notes))
    await startTakenOff()
    return [_skinCurrentPack().id, _specModCurrentPack().id, _specCfg.shape]
  }
  addSkinPack(pack('night', { specForms: [{ v: 'own', label: 'own', viz: scene }] }))
  addSpecMod({ id: 'wave', name: 'wave', config: {} })
  setSpec({ shape: 'custom', vizId: '', viz: scene })
  expect(await start({})).toEqual(['night', 'wave', 'custom'])
  expect(await start({ scene: 'scene' })).toEqual(['night', 'builtin', 'mirror'])
  _specFormApply('own')
  expect(await start({ scene: 'own' })).toEqual(['default', 'builtin', 'mirror'])
  _skinSwitchCur('night')
  expect(await start({ skin: 'skin' })).toEqual(['default', 'builtin', 'mirror'])
})

async function photo(w: number, h: number, colour: string) {
  const canvas = new OffscreenCanvas(w, h)
  const pen = canvas.getContext('2d') as OffscreenCanvasRenderingContext2D
  pen.fillStyle = colour
  pen.fillRect(0, 0, w, h)
  return canvas.convertToBlob()
}

test('a photo is made smaller, and the next one takes its place', async () => {
  await openDatabase()
  const wear = async (file: Blob) => {
    _skinSave({ bgImg: (await _skinPhotoStore(file)) ?? '' })
    _skinApply()
  }
  await wear(await photo(4000, 3000, 'red'))
  expect(_skinCfg.bgImg).toBe('idb:skinbg')
  await expect.poll(() => _skinImg?.naturalWidth).toBe(2048)
  const second = await photo(300, 200, 'blue')
  await wear(second)
  await expect.poll(() => _skinImg?.naturalWidth).toBe(300)
  expect(await idbGet<Blob>('files', 'skinbg')).toMatchObject({ size: second.size, type: 'image/png' })
  expect(await _skinPhotoStore(new Blob(['no picture'], { type: 'image/png' }))).toBeNull()
})

test.each([
  [0, 0],
  ['abc', 0.4],
  [undefined, 0.4],
  [3, 1],
])('opacity %s of the photo is %f', (bgOp, opacity) => {
  _skinSave({ bgOp: bgOp as number })
  _skinApply()
  expect(_skinOp).toBe(opacity)
})
