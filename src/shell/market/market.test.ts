import { beforeEach, expect, test, vi } from 'vitest'
import { startLayout } from '../../core/layout/layout'
import { part } from '../../core/markup'
import { _accSetToken } from '../../core/server/account'
import { startApiBase } from '../../core/server/api_base'
import { startStatus } from '../../core/status/status'
import { ownName } from '../../skins/documents/document'
import { _skinModFile } from '../../skins/documents/skin_document'
import { _skinCurrentPack, _skinSwitchCur, startSkinPacks } from '../../skins/packs'
import { _skinCfg } from '../../skins/skin_config'
import { _specCfg, startSpectrumConfig } from '../../spectrum/config'
import { _plLibReadyResolve } from '../../storage/library_ready'
import { setSettings, startSettings } from '../settings/settings'
import { setSkin, startSkinPage } from '../skin_page/skin_page'
import { startTapOutside } from '../tap_outside'
import { _shareDocToApp } from './hand_over'
import { startShareTarget } from './share_target'
import { _skMktSet, startSkinMarket } from './skin_market'
import { documentIn } from './upload'

const status = () => part('#status').textContent
const isOpen = (id: string) => part(id).matches('.show:not(.closing)')

beforeEach(() => {
  localStorage.clear()
  startStatus()
  startApiBase()
  startLayout()
  startSpectrumConfig()
  startSkinPacks()
  startSettings()
  startSkinPage()
  startSkinMarket()
  startTapOutside()
})

test('one tap wears an item, frees the picture, and leaves a way back', async () => {
  const docs: Record<string, object> = {
    good: { mod: 'qz-dj', type: 'skin', name: '潮汐', config: { lyColor: '#123456' } },
    wrong: { mod: 'qz-dj', type: 'spec', config: {} },
  }
  let answerFirst = () => {}
  const first = new Promise<void>((resolve) => {
    answerFirst = resolve
  })
  vi.spyOn(window, 'fetch').mockImplementation(async (input) => {
    const url = new URL(String(input))
    const kind = url.searchParams.get('kind')
    if (!kind) return Response.json({ ok: true, mod: docs[url.searchParams.get('id') ?? ''] })
    if (kind === 'spec') await first
    const item = { author: '', size: 1536, ts: '2026-12-28', kind }
    return Response.json({
      ok: true,
      data: [
        { ...item, id: 'wrong', name: '<b>x</b>' },
        { ...item, id: 'good', name: '潮汐' },
      ],
    })
  })
  _accSetToken('t')
  setSettings(true)
  setSkin(true)
  _skMktSet(true)
  part('#scMktTabs [data-kind=bg]').click()
  await expect
    .poll(() => part('#scMktList').textContent)
    .toContain('<b>x</b>作者 匿名 ·\u00a01.5 KB · 2026-12-28')
  // The list that was asked for first comes last.
  answerFirst()
  const [wrong, good] = document.querySelectorAll<HTMLButtonElement>('#scMktList .btn')
  wrong?.click()
  await expect.poll(status).toBe('⚠ 下载失败：不是QiravoDJ皮肤 Mod，缺少 mod/type 标识')
  expect([wrong?.isConnected, wrong?.disabled, wrong?.textContent]).toEqual([true, false, '⬇ 下载并使用'])

  good?.click()
  await expect.poll(status).toBe('✅ 已下载并套用背景 Mod：「潮汐」')
  expect(_skinCfg.lyColor).toBe('#123456')
  expect(['#skinMktBox', '#skinPanel', '#settingsPanel'].filter(isOpen)).toEqual([])
  part('#skinPreviewBar').click()
  expect(isOpen('#skinMktBox')).toBe(true)
  expect(part('#skinPreviewBar').hidden).toBe(true)

  good?.click()
  await expect.poll(() => part('#skinPreviewBar').hidden).toBe(false)
  _skinSwitchCur('default')
  expect(part('#skinPreviewBar').hidden).toBe(true)
})

const doc = { mod: 'qz-dj', type: 'spec', config: {} }
test.each([
  ['spec', '{', '不是有效的 JSON 文件'],
  ['spec', { ...doc, mod: 'QZ-DJ' }, '不是QiravoDJ内容文件（需 mod=qz-dj）'],
  ['spec', { ...doc, type: 'skin' }, '所选类型是「音浪皮肤」，但文件 type=skin（应为 spec）'],
  ['bg', { mod: 'qz-dj' }, '所选类型是「背景 Mod」，但文件 type=空（应为 skin）'],
  ['bg', { ...doc, type: 'skin' }, '背景 Mod 不含 config（背景/歌词配置）'],
  [
    'milk',
    { ...doc, type: 'milk', config: { presets: { a: { b: 1 } } } },
    '奶滴视觉文件缺少数值预设（config.preset）',
  ],
  ['milk', { ...doc, type: 'milk', preset: { b: 1 } }, undefined],
] as const)('an upload to %s: %j', (kind, given, why) => {
  const found = documentIn(typeof given === 'string' ? given : JSON.stringify(given), kind)
  expect(found).toEqual(why ?? given)
})

test("what an AI answers can be uploaded as it is, and the guide's name is not the look's", () => {
  const { type, name } = _skinModFile()
  const answer = `qz-dj-mod:${JSON.stringify({ mod: 'qz-dj', type, name, config: { stars: true } })}`
  const found = documentIn(answer, 'bg') as Record<string, unknown>
  expect([found.config, ownName(found), ownName({ name: '潮汐' })]).toEqual([{ stars: true }, '', '潮汐'])
})

test('what another app has shared is named and taken over after a yes, once', async () => {
  const address = location.href
  const share = async (text: string) => {
    await (await caches.open('zv-share')).put('/_share_pending', new Response(text))
    history.replaceState(null, '', '?shared=1#x')
    await startShareTarget()
  }
  _plLibReadyResolve()
  const answer = (label: string) => {
    const button = [...document.querySelectorAll<HTMLElement>('[data-zvdlg] button')].find(
      (one) => one.textContent === label,
    )
    button?.click()
  }
  await share('qz-dj-mod:{"mod":"qz-dj","type":"spec","name":"\u202e浪","config":{"glow":2}}')
  expect(document.querySelector('[data-zvdlg] p')?.textContent).toContain('频谱「浪」')
  expect(_specCfg.glow).not.toBe(2)
  answer('使用')
  expect(_specCfg.glow).toBe(2)
  expect(location.search + location.hash).toBe('')
  await share('{"mod":"qz-dj","type":"skin","name":"潮汐"}')
  answer('不用')
  expect(_skinCurrentPack().name).not.toBe('潮汐')
  await share('你好')
  expect(status()).toContain('⚠ 分享导入失败：看不出是有效代码')
  expect(await (await caches.open('zv-share')).keys()).toEqual([])
  history.replaceState(null, '', address)
})

test('a guide that the share sheet refuses goes as text, then by a card', async () => {
  const tried: ShareData[] = []
  const share = async (data: ShareData) => {
    tried.push(data)
    throw new DOMException('', 'AbortError')
  }
  Object.assign(navigator, { share, canShare: () => true })
  const file = new File(['{}'], 'a.txt')
  await _shareDocToApp('a.json', file, '任务')
  expect(tried).toEqual([
    { title: 'a.json', files: [file] },
    { title: 'a.json', text: '任务' },
  ])

  const asked: unknown[] = []
  vi.spyOn(window, 'fetch').mockImplementation(async (_, options) => {
    asked.push(JSON.parse(String(options?.body)))
    return Response.json({})
  })
  part('#skShareDl').click()
  await expect.poll(status).toBe('⚠ 下载未触发，全文已复制——去豆包长按粘贴发送')
  expect(asked).toEqual([{ text: '任务', fname: 'a.txt' }])
  part('#skShareClose2').click()
  expect(document.getElementById('skShareCard')).toBeNull()
})
