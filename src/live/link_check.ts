import type { RenderServiceStatus, TvStat } from '../../protocol/live'
import { _copyText } from '../core/clipboard'
import { setText } from '../core/controls'
import { every } from '../core/every'
import { part } from '../core/markup'
import { _isPrivate } from '../core/server/house'
import { onAir, onAirChanged } from './card'
import { service } from './host'

// Tells at a glance how viewers get the broadcast of this computer, and whether it still flows.

const POLL_MS = 2000
/** A viewer who asked longer ago is gone, s. */
const SEEN = 12

type Tone = 'ok' | 'warn' | 'bad' | ''

function tone(el: Element, name: Tone) {
  el.classList.remove('ok', 'warn', 'bad')
  if (name) el.classList.add(name)
}
function say(id: string, text: string, name: Tone) {
  const el = part(`#${id}`)
  setText(el, text)
  tone(el, name)
}

type Hls = Partial<RenderServiceStatus['hls']>
const ageOf = ({ newestAge = Number.NaN }: Hls) => Number(newestAge)

export function segmentLine(hls: Hls): { text: string; tone: Tone; width: number } {
  const age = ageOf(hls)
  if (!(Number.isFinite(age) && age >= 0)) return { text: '推流未开始', tone: 'bad', width: 0 }
  return {
    text: `${hls.produced ?? 0} 段 · 最新 ${age.toFixed(1)} 秒前 · 10 秒内 ${hls.req10 ?? 0} 次请求`,
    tone: age <= 2 ? 'ok' : age <= 5 ? 'warn' : 'bad',
    width: Math.min(1, Math.max(0, (3 - age) / 3)),
  }
}

const isSeen = ({ ago = -1 }: TvStat) => ago >= 0 && ago <= SEEN

export function tvLine(stat: TvStat): [string, Tone] {
  const { ip = '' } = stat
  if (!isSeen(stat)) return ['等待电视接入…', '']
  return _isPrivate(ip) ? [`已连接 ${ip} · 局域网直连`, 'ok'] : [`已连接 ${ip} · 云端中转`, 'warn']
}

/** The verdict in two words; null stands for what has not been told yet. */
export function route(tv: TvStat | null, hls: Hls | null, mirrors: boolean): [string, Tone] {
  if (tv && isSeen(tv)) return _isPrivate(tv.ip ?? '') ? ['局域网直连', ''] : ['云端中转', 'warn']
  if (hls && ageOf(hls) > 5) return ['推流中断', 'bad']
  if (mirrors) return ['云端中转', 'warn']
  return hls ? ['等待电视', 'warn'] : ['连接中', '']
}

export function startLinkCheck() {
  let address = ''
  let hls: Hls | null = null
  let tv: TvStat | null = null
  let mirrors = false

  function paintRoute() {
    const [text, name] = route(tv, hls, mirrors)
    setText(part('#loRouteTx'), text)
    part('#loRoute').className = `lo-route ${name}`.trim()
  }
  function paintSegments(line: ReturnType<typeof segmentLine>) {
    say('liveLinkSeg', line.text, line.tone)
    const bar = part('#liveLinkBar')
    bar.style.width = `${line.width * 100}%`
    tone(bar, line.tone === 'ok' ? '' : line.tone)
  }

  async function poll() {
    if (!onAir) return
    const [status, stat] = await Promise.allSettled([service().status(), service().tvstat()])
    if (!onAir) return
    if (status.status === 'fulfilled') {
      const { lanUrl, mirror } = status.value
      if (lanUrl) {
        address = lanUrl
        setText(part('#liveLinkUrl'), lanUrl)
      }
      hls = status.value.hls ?? {}
      paintSegments(segmentLine(hls))
      mirrors = mirror?.on === true
      if (mirrors) say('liveLinkNet', `云端中转 ${mirror?.sentMB ?? 0} MB（建议关掉）`, 'warn')
      else say('liveLinkNet', '不走云端 · 只有局域网', 'ok')
    }
    if (stat.status === 'fulfilled') {
      tv = stat.value
      say('liveLinkTv', ...tvLine(tv))
    }
    paintRoute()
  }

  function follow() {
    part('#liveLink').hidden = !onAir
    if (onAir) return void poll()
    hls = tv = null
    mirrors = false
    say('liveLinkTv', '等待电视接入…', '')
    say('liveLinkNet', '—', '')
    paintSegments({ text: '—', tone: '', width: 0 })
    paintRoute()
  }
  onAirChanged.on(follow)
  onAirChanged.on(every(POLL_MS, poll, () => onAir))

  const copy = part('#liveLinkCopy')
  copy.onclick = async () => {
    if (!address) return
    await _copyText(address)
    copy.textContent = '已复制'
    setTimeout(() => {
      copy.textContent = '复制'
    }, 1200)
  }
}
