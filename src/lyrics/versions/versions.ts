import type { LyricCandidate } from '../../../protocol/recognition'
import { features } from '../../audio/features'
import { setText } from '../../core/controls'
import { copyOf, part } from '../../core/markup'
import { rowFor } from '../../core/row_keys'
import { setStatus } from '../../core/status/status'
import { leFmt } from '../../core/text'
import { songChanging } from '../../songs/events'
import { _plKey } from '../../songs/key'
import { currentItem } from '../../songs/list'
import { __zvDur } from '../../storage/durations'
import { applyLyrics, clearLyrics } from '../apply'
import { ruler, userRules } from '../clock'
import { hasLink, lookFor, lyricChoice, sendToLink } from '../link'
import { _plPlayLock, lockHere, locksWatched, PLAYED_OUT } from '../lock_monitor'
import { forgetLyric } from '../locks'
import { lyrics } from '../lyric_state'
import { cloudSearch } from '../recognise'
import { _match, matchChanged, setMatch } from './match'

// The list of the lyrics that were found for a song, and of the lock that is on screen.

const LOCK = 'lock'
/** A longer name is cut, in characters. */
const NAME_MAX = 22

/** The one lock that the list shows: the one on screen. */
const shownLock = () => ruler?.seg

function selected() {
  if (shownLock()) return LOCK
  // Beside other sound than the player's nothing but the last pick tells.
  return userRules() || features.source !== 'player' ? _match.selCid : null
}

/** What the list would show now of that which changes elsewhere. It is asked four times a second. */
function _vselectSig() {
  const lock = shownLock()
  return JSON.stringify([lock && [lock.title, lock.start, lock.end], selected()])
}
let _vselSigLast = ''

/** Draws the list anew when it would show something else. */
const versionsTick = () => void (_vselectSig() !== _vselSigLast && renderVersionSelect())

function renderVersionSelect() {
  part('#matchVersionBtn').hidden = !_match.cands.length
  const list = part('#versionDropdown')
  const focused =
    list.contains(document.activeElement) && (document.activeElement as HTMLElement).dataset.value
  list.textContent = ''
  const lock = shownLock()
  const chosen = selected()
  let label = '选择歌词'

  const group = (heading: string, entries: { value: string; text: string }[]) => {
    if (!entries.length) return
    const el = copyOf('versionMarkup', '.version-group')
    el.setAttribute('aria-label', heading)
    part('small', el).textContent = heading
    for (const { value, text } of entries) {
      const item = copyOf('versionMarkup', '.version-item')
      item.dataset.value = value
      part('span', item).textContent = text
      item.setAttribute('aria-checked', String(value === chosen))
      if (value === chosen) label = text
      item.onclick = () => _vsPick(value)
      el.append(item)
    }
    list.append(el)
  }
  const range = lock && ` [🔒 ${leFmt(lock.start)}→${leFmt(lock.end)}]`
  group('🔒 当前播放', lock ? [{ value: LOCK, text: (lock.title || '锁定歌词') + range }] : [])
  group(
    '🔍 搜索到的歌词版本',
    _match.cands.map((candidate, i) => ({ value: String(candidate.cid), text: entryText(candidate, i) })),
  )

  const labelEl = part('#versionLabel')
  setText(labelEl, label)
  labelEl.title = label
  labelEl.translate = label === '选择歌词'
  part('#versionRow').hidden = !list.children.length
  if (!list.children.length) close()
  if (focused) list.querySelector<HTMLElement>(`[data-value="${CSS.escape(focused)}"]`)?.focus()
  _vselSigLast = _vselectSig()
}

function entryText({ title, artist, source, duration, recommended }: LyricCandidate, i: number) {
  const name = `${title || ''}${artist ? ` - ${artist}` : ''}`
  const short = name.length > NAME_MAX ? `${name.slice(0, NAME_MAX - 1)}…` : name
  const length = duration ? ` ${__zvDur.mmss(Number(duration) || 0)}` : ''
  return `${i + 1}. ${short || '?'} [${matchSrcName(source)}${length}${recommended ? ' 推荐' : ''}]`
}

/** `local`: an LRC file in the server's own folder. */
const matchSrcName = (source: string) => ({ netease: '网易云', local: '曲库' })[source] ?? 'LRCLib'

const candidateOf = (cid: unknown) => _match.cands.find((candidate) => String(candidate.cid) === String(cid))

function _vsPick(value: string) {
  close()
  const lock = value === LOCK ? shownLock() : null
  const candidate = candidateOf(value)
  if (lock) _plPlayLock(lock)
  else if (candidate) _plPlaySearch(candidate)
  else setStatus('⚠ 该版本不可用')
}

/** Goes on with another version of the lyric. */
export function _plPlaySearch(candidate: LyricCandidate) {
  // What went wrong has been said.
  if (pickVersion(candidate.cid)) setStatus(`🎵 已切换播放：${candidate.title || '该版本'}${PLAYED_OUT}`)
}

/** Puts a version on screen, at the place where the old one stands. False when that failed, which it says. */
function pickVersion(cid: string | number): boolean {
  const candidate = candidateOf(cid)
  const { token } = _match
  const isHere = !token && !!candidate?.lrc
  if (!candidate || (!isHere && !hasLink())) {
    setStatus('⚠ 该版本不可用')
    return false
  }
  // The desktop program answers a pick from its own list with the lyric.
  if (!isHere && !lookFor({ type: 'pick_candidate', token, cid: String(cid) })) {
    setStatus('⚠ 未连上音频服务')
    return false
  }
  if (isHere) {
    const { source, title, artist, lrc } = candidate
    applyLyrics({ source, title, artist, lrc }, { by: 'user' })
  }
  setMatch({ ..._match, selCid: String(cid) })
  return true
}

/** The next version; where there is only one, a search for more. */
function _onMatchVersionClick() {
  const { cands, selCid, songTitle } = _match
  const isShown = selCid !== null
  const next = isShown
    ? cands[(cands.findIndex(({ cid }) => String(cid) === selCid) + 1) % cands.length]
    : (cands.find(({ recommended }) => recommended) ?? cands[0])
  if (!next) return setStatus('⚠ 当前没有其他歌词版本')
  if (cands.length > 1 || !isShown) return _plPlaySearch(next)
  const title = lyrics.title || songTitle
  if (!title) return setStatus('⚠ 缺少歌名，无法重新搜索')
  if (!hasLink()) void cloudSearch(title)
  else if (!sendToLink({ type: 'expand_lyric_pool', title })) return setStatus('⚠ 未连上音频服务')
  setStatus(`🔎 只有一个版本，正在按歌名「${title}」重新搜索……`)
}

/** Takes the recognised lyric away. The song's locked stretches keep theirs. */
function _plClearLrc() {
  const item = currentItem()
  if (ruler?.by !== 'lock' || !lockHere()) clearLyrics()
  if (item) forgetLyric(_plKey(item))
  setMatch()
  close()
  setStatus('已清除该歌曲的识别歌词（锁定的歌词篇不受影响）')
}

// The list is open while this holds what ends it.
let opened: AbortController | null = null

function open() {
  const row = part('#versionRow')
  const list = part('#versionDropdown')
  opened = new AbortController()
  list.hidden = false
  part('#versionToggle').setAttribute('aria-expanded', 'true')
  const items = () => [...list.querySelectorAll<HTMLElement>('.version-item')]
  ;(items().find((item) => item.ariaChecked === 'true') ?? items()[0])?.focus()

  const { signal } = opened
  const away = (e: Event) => {
    const path = e.composedPath()
    if (!path.includes(row) && !path.includes(list)) close()
  }
  document.addEventListener('click', away, { capture: true, signal })
  const onKey = (e: KeyboardEvent) => {
    const all = items()
    const at = all.indexOf(document.activeElement as HTMLElement)
    const to = rowFor(e, at, all.length, { ring: true })
    if (e.key === 'Escape') close()
    else if (to !== undefined) all[to]?.focus()
    else return
    e.preventDefault()
    e.stopPropagation()
  }
  list.addEventListener('keydown', onKey, { signal })
}

function close() {
  const list = part('#versionDropdown')
  const toggle = part('#versionToggle')
  opened?.abort()
  opened = null
  if (list.contains(document.activeElement)) toggle.focus({ preventScroll: true })
  list.hidden = true
  toggle.setAttribute('aria-expanded', 'false')
}

export function startVersions() {
  part('#matchVersionBtn').onclick = _onMatchVersionClick
  part('#versionRow').onclick = (e) => {
    if (part('#clearLrcBtn').contains(e.target as Node)) _plClearLrc()
    else if (opened) close()
    else open()
  }
  lyricChoice.on(({ token = '', candidates, recommended_cid, query_mismatch, title = '', artist = '' }) =>
    setMatch({
      token,
      cands: Array.isArray(candidates) ? candidates : [],
      selCid: recommended_cid === undefined || query_mismatch ? null : String(recommended_cid),
      songTitle: title,
      songArtist: artist,
    }),
  )
  songChanging.on(() => setMatch())
  matchChanged.on(renderVersionSelect)
  locksWatched.on(versionsTick)
}
