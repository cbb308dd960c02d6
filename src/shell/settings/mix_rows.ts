import { _zvDialog } from '../../core/dialog/dialog'
import { _zvDailyMix, _zvDailyPlay } from '../../playback/by_itself/daily_mix'
import { _zvFmStart, fmActive, fmChanged, fmHook, fmPlayed } from '../../playback/by_itself/personal_fm'
import { listChanged } from '../../songs/events'
import { _plItems } from '../../songs/list'
import { _zvArtist, _zvTitle } from '../../songs/tags'
import { openRow } from './row'

// What the player puts together by itself: today's songs, and an endless sequence.

const SHOWN = 10

function _zvDailyText(mix: ReturnType<typeof _zvDailyMix>) {
  if (!mix.length) return '曲库还是空的。\n先导入歌曲，明天就有推荐了。'
  const now = new Date()
  const lines = mix.slice(0, SHOWN).map(({ it }, i) => {
    const artist = _zvArtist(it).trim()
    return ` ${i + 1}. ${_zvTitle(it)}${artist && ` · ${artist}`}`
  })
  if (mix.length > SHOWN) lines.push(' …')
  return [
    `🎧 每日推荐 · ${now.getMonth() + 1}月${now.getDate()}日`,
    '按播放次数、喜欢与最近收听生成，每天 0 点换一批。',
    '',
    `共 ${mix.length} 首`,
    ...lines,
    '',
    '点「播放全部」会按这个顺序连续播放。',
  ].join('\n')
}

function _zvDailyShow() {
  const mix = _zvDailyMix()
  const text = _zvDialog('🎧 每日推荐', _zvDailyText(mix), mix.length ? ['▶ 播放全部', '关闭'] : null, [
    mix.length ? _zvDailyPlay : null,
  ])
  if (text) text.translate = !mix.length // names, most of it
}

const FM = `📻 私人FM

按你的喜欢、播放次数与歌手口味，一首接一首无限推下去。

· 喜欢的歌与常听歌手 → 多推
· 20 秒内切歌 → 自动记为「不感兴趣」，同一首以后少推
· 一整轮不重复；整库放完自动开新一轮
· 想换口味：多按几次下一首
`

function _zvFmShow() {
  const now = fmActive() ? `\nFM 状态：播放中（已推 ${fmPlayed} 首）` : ''
  const some = _plItems.length > 0
  _zvDialog(
    '📻 私人FM',
    `${FM}\n当前曲库：${_plItems.length} 首${now}`,
    some ? [fmActive() ? '🔄 重新开一轮' : '▶ 开始FM', '关闭'] : null,
    [some ? _zvFmStart : null],
  )
}

const published = {
  __zvDailyMix: _zvDailyMix,
  __zvDailyPlay: _zvDailyPlay,
  __zvDailyShow: _zvDailyShow,
  __zvFM: { ...fmHook, show: _zvFmShow },
}
type Published = typeof published

declare global {
  /** For automation. */
  interface Window extends Published {
    __zvDailyValPaint(): void
  }
}

export function startMixRows() {
  window.__zvDailyValPaint = openRow('dailyRow', {
    open: _zvDailyShow,
    text: () => (_plItems.length ? `${Math.min(30, _plItems.length)} 首` : '待导入'),
    hint: () => '每日推荐：按你的播放次数、喜欢与最近收听，生成当天 30 首；每天 0 点自动换一批',
    changed: [listChanged],
  })
  openRow('fmRow', {
    open: _zvFmShow,
    text: () => (fmActive() ? `播放中 · ${fmPlayed} 首` : '无限'),
    hint: () => '私人FM：按你的喜欢、播放次数与歌手口味无限推送；20 秒内切歌自动记为不感兴趣，同一首以后少推',
    changed: [fmChanged],
  })
  Object.assign(window, published)
}
