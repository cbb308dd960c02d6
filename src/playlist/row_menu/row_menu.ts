import { _copyText } from '../../core/clipboard'
import { setText } from '../../core/controls'
import { part } from '../../core/markup'
import { _rotXY, pageSize } from '../../core/page'
import { _CAR_MODE, hasRemote } from '../../core/platform/platform'
import { rowFor } from '../../core/row_keys'
import { setStatus } from '../../core/status/status'
import { _plBytes, clamp } from '../../core/text'
import { _plCacheDeleteAsk, _plCacheSize } from '../../playback/copies/cache_delete'
import { _plCloudDownload } from '../../playback/copies/download'
import { _plIsLiked, _plToggleLike } from '../../songs/favourites'
import { _plKey } from '../../songs/key'
import { _plItems, indexOfKey } from '../../songs/list'
import { _zvTitle } from '../../songs/tags'
import { _dlCacheMap, _dlProg } from '../../storage/download_state'
import { isTheirs } from '../../storage/library_record'
import { isInFolder } from '../../storage/whereabouts'
import { listEl } from '../list_state'
import { markMenu } from '../make_row'
import { panelToggled } from '../panel/panel'
import { listRows } from '../render'
import type { Song } from '../row'
import { playRow } from '../row_tap'
import { _plDeleteSelected } from '../select/delete'
import { _plSelMode } from '../selection'
import { _zvSongInfo } from '../song_info/song_info'
import type { ViewRow } from '../views'

// What a right-click on a row offers, or the menu key. Fingers hold a row to select it instead.

const MARGIN = 8
const TOLD = 18

const menu = () => part('#plCtx')
let open = false

interface Item {
  run(): void
  text?: string
  disabled?: boolean
}

/** What can be done with the row; what is missing here stays hidden. */
function itemsOf(row: ViewRow): Record<string, Item | undefined> {
  const { it, cloud } = row
  const key = _plKey(it)
  const liked = _plIsLiked(it)
  const items: Record<string, Item | undefined> = {
    play: { run: () => playRow(row) },
    like: {
      text: liked ? '取消喜欢' : '加入我喜欢的',
      run() {
        if (_plIsLiked(it) === liked) _plToggleLike(it)
        setStatus(liked ? '♡ 已取消喜欢' : '♥ 已加入我喜欢的')
      },
    },
    info: { run: () => _zvSongInfo(it) },
    copy: { run: () => void copyTitle(it) },
  }
  if (!cloud) return { ...items, remove: { run: () => _plDeleteSelected([key]) } }
  const entry = _plItems[indexOfKey(key)]
  if ((entry && isInFolder(entry)) || isTheirs(key)) return items
  const loading = _dlProg.has(key)
  if (!loading && _dlCacheMap.has(key)) {
    const size = _plBytes(_plCacheSize(key))
    return {
      ...items,
      free: { text: `删除本机缓存${size && `（${size}）`}`, run: () => _plCacheDeleteAsk([key]) },
    }
  }
  const download: Item = {
    text: loading ? '正在下载…' : '下载到本机',
    disabled: loading,
    run: () => void _plCloudDownload(it),
  }
  return { ...items, download }
}

async function copyTitle(song: Song) {
  const title = _zvTitle(song)
  if (!title) return setStatus('⚠ 这首歌没有可复制的歌名')
  const signs = [...title]
  const told = signs.length > TOLD ? `${signs.slice(0, TOLD).join('')}…` : title
  setStatus((await _copyText(title)) ? `📋 已复制歌名：${told}` : '⚠ 复制失败，请重试')
}

const buttons = () => [...menu().querySelectorAll<HTMLButtonElement>('.pl-ctx-item')]

function _plCtxOpen(el: HTMLElement, row: ViewRow, at: { x: number; y: number }) {
  _plCtxClose()
  const items = itemsOf(row)
  for (const button of buttons()) {
    const item = items[button.dataset.act as string]
    button.hidden = !item
    if (!item) continue
    if (item.text) setText(part('.lb', button), item.text)
    button.disabled = !!item.disabled
    button.onclick = () => {
      _plCtxClose(true)
      item.run()
    }
  }
  part('[data-act=like] svg', menu()).classList.toggle('full', _plIsLiked(row.it))

  open = true
  markMenu(_plKey(row.it))
  el.classList.add('ctx-on')
  const box = menu()
  box.classList.add('on')
  box.ariaHidden = 'false'
  const { w, h } = pageSize()
  const [width, height] = [box.offsetWidth, box.offsetHeight]
  const up = at.y + height > h - MARGIN
  box.style.left = `${Math.round(clamp(at.x, MARGIN, Math.max(MARGIN, w - width - MARGIN)))}px`
  box.style.top = `${Math.round(Math.max(MARGIN, up ? at.y - height : at.y))}px`
  buttons()
    .find((button) => !button.hidden && !button.disabled)
    ?.focus({ preventScroll: true })
}

/** `back`: the keyboard goes on from the row. */
function _plCtxClose(back = false) {
  if (!open) return
  open = false
  markMenu('')
  const el = listEl().querySelector<HTMLElement>('.ctx-on') // drawn anew, maybe
  el?.classList.remove('ctx-on')
  menu().classList.remove('on')
  menu().ariaHidden = 'true'
  if (back) (el ?? listEl()).focus({ preventScroll: true })
}

function onContextMenu(e: MouseEvent) {
  if (hasRemote || _CAR_MODE || !matchMedia('(pointer: fine)').matches) return
  const el = (e.target as Element).closest<HTMLElement>('.pl-item')
  const hit = el && listRows.rowOf(el)
  if (!hit) return _plCtxClose()
  e.preventDefault()
  if (_plSelMode) _plCtxClose()
  else _plCtxOpen(el, hit.row, _rotXY(e))
}

function onKey(e: KeyboardEvent) {
  const all = buttons().filter((button) => !button.hidden && !button.disabled)
  const at = all.indexOf(document.activeElement as HTMLButtonElement)
  const arrow = e.key === 'Tab' ? (e.shiftKey ? 'ArrowUp' : 'ArrowDown') : e.key
  const to = rowFor(new KeyboardEvent('keydown', { key: arrow }), at, all.length, { ring: true })
  if (to === undefined) return
  e.preventDefault()
  e.stopPropagation()
  all[to]?.focus()
}

export function startRowMenu() {
  listEl().addEventListener('contextmenu', onContextMenu)
  menu().addEventListener('keydown', onKey)
  menu().addEventListener('contextmenu', (e) => e.preventDefault())
  // A click beside the panel would close it.
  menu().addEventListener('click', (e) => e.stopPropagation())

  listEl().addEventListener('scroll', () => _plCtxClose(), { passive: true })
  addEventListener('resize', () => _plCtxClose())
  panelToggled.on(() => _plCtxClose())
  document.addEventListener('pointerdown', (e) => !menu().contains(e.target as Node) && _plCtxClose(), true)
  document.addEventListener(
    'keydown',
    (e) => {
      if (!open || e.key !== 'Escape') return
      e.preventDefault()
      e.stopPropagation()
      _plCtxClose(true)
    },
    true,
  )
}
