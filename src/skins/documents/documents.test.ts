import { beforeEach, expect, test } from 'vitest'
import { hooks } from '../../core/hooks'
import { startStatus } from '../../core/status/status'
import { storedJson } from '../../core/store'
import { _specCfg, startSpectrumConfig } from '../../spectrum/config'
import { _skinCurrentPack, _skinsAll, startSkinPacks } from '../packs'
import { _skinCfg, startSkinConfig } from '../skin_config'
import { _specModAll, _specModCurrentPack } from '../spectrum_mods'
import { _exportSkinDoc, _parseModText, importModText } from './mod_text'
import { _skinImportApply, _skinModFile } from './skin_document'
import { _specImportApply, _specModFile } from './spectrum_document'

const skin = (config: object, more = {}) => _skinImportApply({ mod: 'qz-dj', type: 'skin', config, ...more })
const wave = (config: object, more = {}) => _specImportApply({ mod: 'qz-dj', type: 'spec', config, ...more })
const status = () => document.getElementById('status')?.textContent

beforeEach(() => {
  localStorage.clear()
  hooks.packForms = undefined
  startStatus()
  startSpectrumConfig()
  startSkinConfig()
  startSkinPacks()
})

test('a skin is taken within its limits, and worn', () => {
  const given = {
    bgOp: 2,
    meteorSpeed: '0.5',
    lyOutline: 'thick',
    lyStage: 0,
    lyColor: '#abc',
    kSeg: 9,
    stars: null,
  }
  skin(given, { name: `  <b>潮汐</b>${'长'.repeat(30)}`, specForms: [{ v: 'waves', label: '海浪' }] })
  expect(_skinCfg).toMatchObject({
    bgOp: 1,
    meteorSpeed: 0.5,
    lyOutline: 1,
    lyStage: false,
    lyColor: '#abc',
    stars: true,
  })
  expect(_skinCfg).not.toHaveProperty('kSeg')
  const pack = _skinCurrentPack()
  expect(pack).toMatchObject({
    name: `<b>潮汐</b>${'长'.repeat(15)}`,
    note: '4 项',
    specForms: [{ v: 'waves' }],
  })
  expect(pack.config).toEqual(_skinCfg)
})

test('nothing in a document decides how it is written: it would stop the page that shows it', () => {
  const odd = () => JSON.parse('{"toString":1,"__proto__":{"valueOf":2}}')
  skin(
    { lyColor: odd() },
    { specForms: [{ v: 'a', label: odd() }], meta: [{ g: '组', c: [['stars', '星', odd()]] }] },
  )
  const { specForms = [], meta = [] } = _skinCurrentPack()
  expect([specForms[0]?.label, meta[0]?.c[0]?.[2], _skinCfg.lyColor].map(String)).toEqual(
    Array(3).fill('[object Object]'),
  )
})

const declares = (...control: unknown[]) => ({ meta: [null, { g: '组', c: ['x', control] }] })
test.each<[string, object, object, object]>([
  [
    'numbers come into their range',
    { centerY: 0.9, attack: 0, lineWidth: '2' },
    {},
    { centerY: 0.7, attack: 0.05, lineWidth: 2 },
  ],
  [
    'the own limits go before those of the document',
    { centerY: 0.9 },
    declares('centerY', '', 'range', 0, 1),
    { centerY: 0.7 },
  ],
  [
    'the device keeps its calibration',
    { fftSize: 4096, sens: 3 },
    declares('sens', '', 'range', 0, 9),
    { fftSize: 1024, sens: 1.4 },
  ],
  ['only some shapes can be chosen', { shape: 'tunnel' }, {}, { shape: 'mirror' }],
  ['a palette needs its control', { palette: 'fire' }, {}, { palette: 'rainbow' }],
  ['and has it', { palette: 'fire' }, declares('palette', '', 'palette', ['fire']), { palette: 'fire' }],
  [
    'a scene stays without a name',
    { shape: 'custom', viz: { layers: [{}] } },
    {},
    { shape: 'custom', vizId: '', viz: { layers: [{}] } },
  ],
  ['what is no scene is none', { viz: { layers: 'x' } }, {}, { viz: null, vizId: 'ring-pulse' }],
])('of a wave: %s', (_name, config, more, found) => {
  wave(config, more)
  expect(_specCfg).toMatchObject(found)
  expect(storedJson('zv_speccfg', {})).toMatchObject(found)
  expect(_specModCurrentPack().config).toMatchObject(found)
})

test.each([
  [{ forms: [{ v: 'a' }, { v: 'b', label: 'B', viz: {} }] }, {}, [{ v: 'b', label: 'B' }]],
  [{}, { viz: { layers: [{}] } }, [{ v: 'custom', label: '自定义谱面' }]],
  [{}, { vizId: 'ring-pulse', viz: { layers: [] } }, [{ v: 'ring-pulse', label: '内置谱面' }]],
  [{ forms: [{ v: 'a' }] }, {}, [{ v: 'mirror', label: '镜像波动' }]],
])('the forms of a wave: %j', (doc, config, forms) => {
  wave(config, doc)
  expect(_specModCurrentPack().forms).toEqual(forms)
})

test('a document that is none says why and changes nothing', () => {
  const before = [{ ..._skinCfg }, { ..._specCfg }]
  const config = { stars: false, glow: 3 }
  const other = { mod: 'QZ-DJ', type: 'spec', config }
  expect(() => importModText(JSON.stringify(other))).toThrow('不是QiravoDJ频谱Mod')
  expect(() => importModText(JSON.stringify({ mod: 'qz-dj', type: 'milk', config }))).toThrow(
    '不是QiravoDJ皮肤 Mod',
  )
  expect(() => importModText('5')).toThrow('不是QiravoDJ皮肤 Mod')
  expect([{ ..._skinCfg }, { ..._specCfg }]).toEqual(before)
  expect([_skinsAll(), _specModAll()]).toEqual([[], []])
})

test('what does not fit into the storage is worn, and said to be short-lived', () => {
  wave({ shape: 'custom', viz: { layers: [], much: 'x'.repeat(6 << 20) } })
  expect(_specCfg.shape).toBe('custom')
  expect(status()).toMatch(/^⚠ 频谱 Mod 已导入.*（本机存储不足，重启后会消失）$/)
  expect(storedJson('zv_speccfg', {})).toMatchObject({ shape: 'mirror', vizId: '' })
  skin({}, { specForms: [{ v: 'a', much: 'x'.repeat(6 << 20) }] })
  expect(status()).toMatch(/^⚠ 皮肤 Mod 已导入.*（本机存储不足，重启后会消失）$/)
})

const doc = { name: '潮汐' }
const json = JSON.stringify(doc)
test.each([
  `QZ-DJ-Mod: ${json}`,
  `\`\`\`json\n qz-dj-mod:${json}\n\`\`\``,
  `\`\`\`qz-dj-mod:${json}\`\`\``,
  `\uFEFF${json}\n`,
  btoa(String.fromCharCode(...new TextEncoder().encode(json))),
])('an answer is read: %s', (text) => expect(_parseModText(text)).toEqual(doc))

test.each([null, ' ', `好的：qz-dj-mod:${json}`, btoa('\xff{}')])('no answer: %s', (text) =>
  expect(() => _parseModText(text)).toThrow('看不出是有效代码'),
)

test('the guide tells what it promises, and nothing that belongs to this device', () => {
  skin({ bgImg: 'idb:skinbg' }, { meta: [{ g: '我的', c: [['stars', '星', 'bool']] }] })
  const { file, compact, clip, fname } = _exportSkinDoc('skin')
  expect(fname).toBe('QiravoDJ_skin制作文档_给AI看.json')
  expect(file.config.bgImg).toBe('')
  expect(file.schema).not.toHaveProperty('react')
  expect(file.meta).toHaveLength(4)
  expect(JSON.parse(clip.split('\n\n')[1] ?? '')).toEqual(compact)
  const { schema } = _exportSkinDoc('spec').compact
  expect(schema).toMatchObject({ marginX: { type: 'range', min: 0, max: 0.25, step: 0.01 } })
  expect(schema.marginX).not.toHaveProperty('label')
})

test('whoever copies the examples of the guides gets what they show', () => {
  const answers = [..._skinModFile().docs, ..._specModFile().docs].flatMap(
    (line) => line.match(/qz-dj-mod:\{.*\}$/) ?? [],
  )
  expect(answers).toHaveLength(2)
  for (const answer of answers) importModText(answer)
  expect(_skinCfg).toMatchObject({ lyColor: '#c9b6ff', meteorSpeed: 0.5 })
  expect(_specCfg).toMatchObject({ lineWidth: 3.2, marginX: 0.01 })

  const [, meta = ''] = /加上 meta：([^。]*)。/.exec(_specModFile().docs[1] ?? '') ?? []
  wave({ palette: 'fire' }, { meta: JSON.parse(meta) })
  expect(_specCfg.palette).toBe('fire')
  const [, scene = ''] = /例如 (\{.*\})$/.exec(_specModFile().docs[1] ?? '') ?? []
  wave({ shape: 'custom', viz: JSON.parse(scene) })
  expect(_specCfg.viz).toHaveProperty('name', '心跳圆环')
  const [, forms = ''] = /(\[\{"v".*\])$/.exec(_skinModFile().docs.at(-1) ?? '') ?? []
  skin({}, { specForms: JSON.parse(forms) })
  expect(hooks.packForms?.()).toMatchObject([{ v: 'kaleido', viz: { layers: [{ type: 'group' }] } }])
})
