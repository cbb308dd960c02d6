import { setStatus } from '../../core/status/status'
import { _plBytes } from '../../core/text'
import { _plItems } from '../../songs/list'
import { __zvCover } from '../../storage/covers'
import { _opfReady } from '../../storage/private_store'
import { _opfList, isWholeHere } from '../../storage/whereabouts'
import { factsDialog } from './facts'

const TITLE = '🗂 存储管理'
const COLOURS = ['#a78bfa', '#7dd3fc', '#f0abfc', 'rgb(255 255 255 / 0.3)']

/** Two bytes for each character of the small storage. */
function _zvLsBytes() {
  try {
    return Object.entries({ ...localStorage }).reduce(
      (sum, [key, value]) => sum + 2 * (key.length + value.length),
      0,
    )
  } catch {
    return 0
  }
}

export async function _zvStorageStats() {
  const { usage = 0, quota = 0 } = (await navigator.storage?.estimate?.().catch(() => null)) ?? {}
  const covers = await __zvCover.stat().catch(() => ({ n: 0, bytes: 0 }))
  // Over plain HTTP there is no private file store: all songs lie in the database, and nobody tells how much it takes.
  const songs = _opfReady() ? [..._opfList.values()] : _plItems.filter(isWholeHere)
  return {
    usage,
    quota,
    opfN: songs.length,
    opfB: songs.reduce((sum, { size = 0 }) => sum + size, 0),
    covN: covers.n,
    covB: covers.bytes,
    lsB: _zvLsBytes(),
  }
}
type Stats = Awaited<ReturnType<typeof _zvStorageStats>>

const percent = ({ usage, quota }: Stats) => Math.min(100, Math.round((usage / quota) * 100))
const size = (bytes: number) => _plBytes(bytes) || '0B'

/** What the settings row says. */
export const _zvStorageValue = (s: Stats) => (s.quota > 0 ? `已用 ${percent(s)}%` : _plBytes(s.usage))

export function _zvStorageText(s: Stats) {
  const used =
    s.quota > 0
      ? [`浏览器配额：${size(s.quota)}`, `当前已用：${size(s.usage)}（${percent(s)}%）`]
      : ['浏览器未提供配额信息']
  return [
    TITLE,
    '',
    ...used,
    '',
    '📦 分项',
    `· 歌曲离线缓存：${s.opfN} 首 · ${size(s.opfB)}`,
    `· 封面缓存：${s.covN} 张 · ${size(s.covB)}`,
    `· 设置 / 统计：${size(s.lsB)}`,
    '',
    '清封面不影响歌曲、歌单与收藏；要腾离线歌曲的空间：回「云端」页顶部点「清理」，一次清空。',
  ].join('\n')
}

/** `cleared` runs when the covers are gone. */
export async function _zvStorageShow(cleared: () => void) {
  const s = await _zvStorageStats()
  const clear = async () => {
    await __zvCover.clearAll()
    setStatus('🗑 已清空封面缓存')
    cleared()
  }
  const body = factsDialog(TITLE, _zvStorageText(s), ['🗑 清封面缓存', '关闭'], [() => void clear()])
  body?.parentElement?.querySelector('.ask-row .btn')?.classList.add('bad')
  if (!body || !(s.quota > 0)) return
  // One bar for the whole room, in the colours of its parts.
  const parts = [s.opfB, s.covB, s.lsB]
  const rest = Math.max(0, s.usage - parts.reduce((sum, one) => sum + one, 0))
  const bar = document.createElement('span')
  bar.className = 'room'
  bar.ariaHidden = 'true'
  for (const [i, bytes] of [...parts, rest].entries()) {
    const piece = document.createElement('i')
    piece.style.width = `${(bytes / s.quota) * 100}%`
    piece.style.background = COLOURS[i] as string
    bar.append(piece)
  }
  body.prepend(bar)
  for (const [i, dot] of body.querySelectorAll<HTMLElement>('.fact .unseen').entries()) {
    dot.className = 'dot'
    dot.textContent = ''
    dot.style.background = COLOURS[i] as string
  }
}
