import type { LibSongRow } from '../../protocol/panel'
import { _dialogClose, _dialogShow } from '../core/dialog/dialog'
import { copyOf, part } from '../core/markup'
import { ask } from '../core/server/ask'
import { moment } from './library_formats'
import { must, put, server, toast, why } from './page'

/** The song whose lyric was opened last. */
let _sel: LibSongRow | null = null

export async function editLyric(song: LibSongRow, load: () => Promise<void>) {
  _sel = song
  const veil = copyOf('lyrMarkup')
  const area = part<HTMLTextAreaElement>('#lyrText', veil)
  const save = part<HTMLButtonElement>('#btnLyrSave', veil)
  const clear = part<HTMLButtonElement>('#btnLyrClear', veil)
  const close = part('#btnLyrClose', veil)
  put(part('#lyrName', veil), song.name)
  const state = song.hasLyric ? `已存于 ${moment(song.lyricAt)}` : '暂无歌词'
  put(part('#lyrMeta', veil), `键 \u2068${song.fkey}\u2069 · ${state}`)
  area.value = '加载中…'
  area.readOnly = true
  // What stands there now isn't the song's lyric: saving it would lose the real one.
  save.disabled = true
  area.oninput = () => {
    save.disabled = false
  }

  async function send(lrc: string, done: string, failed: string) {
    save.disabled = clear.disabled = true
    try {
      const body = { id: song.id, lrc, title: '', artist: '' }
      must(await ask(server(), 'POST /api/lib/lyric', { body }))
      toast(done)
      if (veil.isConnected) _dialogClose()
      await load()
    } catch (error) {
      toast(`${failed}：${why(error)}`, true)
      save.disabled = clear.disabled = false
    }
  }
  close.onclick = _dialogClose
  save.onclick = () => send(area.value, '歌词已保存', '保存失败')
  let isSure = false
  clear.onclick = () => {
    if (isSure) return void send('', '歌词已清空', '操作失败')
    // Asked in its place: a second dialog would close this one, and what was typed with it.
    isSure = true
    put(clear, '清空该歌已存歌词？')
    clear.onblur = () => {
      isSure = false
      put(clear, '🗑 清空歌词')
    }
  }
  _dialogShow(veil, close)

  try {
    const { cur } = must(await ask(server(), 'GET /api/lib/lyric', { query: { id: song.id } }))
    if (_sel !== song) return
    area.value = cur?.lrc ?? ''
    save.disabled = false
  } catch (error) {
    if (_sel !== song) return
    area.value = ''
    toast(`读取歌词失败：${why(error)}`, true)
  }
  area.readOnly = false
}
