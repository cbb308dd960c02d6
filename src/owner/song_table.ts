import type { LibSongRow } from '../../protocol/panel'
import { part } from '../core/markup'
import { size } from './library_formats'
import { drawRows, fields, put } from './page'

// Only the rows in sight are in the page, between two spaces as high as all the others together.

/** Rows drawn beyond the edges, so that a quick finger finds them there. */
const SPARE = 12

let songs: readonly LibSongRow[] = []
let shown: readonly LibSongRow[] = []
/** The song whose buttons lie at the thumb, on narrow screens. */
let open = ''

const spaces = () => document.querySelectorAll<HTMLElement>('#songTable .space td')

function drawWindow() {
  const box = part('#songBox')
  const row = box.querySelector<HTMLElement>('.rows tr:not(.none)')
  const height = row?.getBoundingClientRect().height || 48
  const count = Math.ceil(box.clientHeight / height || 12) + 2 * SPARE
  const last = Math.max(0, shown.length - count)
  const first = Math.min(last, Math.max(0, Math.floor(box.scrollTop / height) - SPARE))
  const [above, below] = spaces()
  if (above) above.style.height = `${first * height}px`
  if (below) below.style.height = `${Math.max(0, shown.length - first - count) * height}px`
  drawRows(
    {
      table: 'songTable',
      row: 'songRow',
      none: '没有匹配的歌曲',
      key: ({ id }: LibSongRow) => id,
      fill: (el, song) => {
        fields(el, {
          name: song.name,
          size: size(song.size),
          spec: song.specGz ? `就绪 ${size(song.specGz)}` : '缺',
          lyric: song.hasLyric ? '有' : '无',
        })
        part('.main', el).title = song.name
        part('[data-f="spec"]', el).className = song.specGz ? 'ok' : 'warn'
        part('[data-f="lyric"]', el).className = song.hasLyric ? 'ok' : 'warn'
        el.classList.toggle('open', song.id === open)
      },
    },
    shown.slice(first, first + count),
  )
}

/** Shows the songs that the search finds. */
export function renderSongs(all = songs) {
  songs = all
  const query = part<HTMLInputElement>('#q').value.trim().toLowerCase()
  shown = query ? songs.filter(({ name }) => name.toLowerCase().includes(query)) : songs
  put('listCount', `显示 ${shown.length} / ${songs.length}`)
  drawWindow()
}

export function startSongTable(act: (song: LibSongRow, action: string) => void) {
  const box = part('#songBox')
  // At once: the browser tells of a scroll once a frame, just before it draws.
  const draw = () => {
    if (songs.length) drawWindow()
  }
  box.addEventListener('scroll', draw, { passive: true })
  addEventListener('resize', draw)
  part('#q').oninput = () => {
    box.scrollTop = 0
    if (songs.length) renderSongs()
  }
  part('#songTable').onclick = ({ target }) => {
    const id = (target as Element).closest('tr')?.dataset.id
    const song = songs.find((one) => one.id === id)
    if (!song) return
    const action = (target as Element).closest<HTMLElement>('[data-act]')?.dataset.act
    if (action) return act(song, action)
    open = open === song.id ? '' : song.id
    drawWindow()
  }
}
