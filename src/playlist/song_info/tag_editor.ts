import { _dialogClose, _dialogShow, _zvDialog } from '../../core/dialog/dialog'
import { _imeBind, _imeBusyNow } from '../../core/ime'
import { copyOf, part } from '../../core/markup'
import { setStatus } from '../../core/status/status'
import { listChanged } from '../../songs/events'
import { _plKey } from '../../songs/key'
import { currentItem, type PlaylistItem } from '../../songs/list'
import { __zvTagDel, __zvTagSave, _zvArtist, _zvTag, _zvTitle } from '../../songs/tags'
import { headWithCover } from './head'

/** Lets the user write a song's title, artist and album. The file stays as it is. */
export function _zvTagEdit(item: PlaylistItem | undefined = currentItem()) {
  if (!item) return void _zvDialog('✎ 编辑标签', '当前没有正在播放的歌曲。')
  const key = _plKey(item)
  const veil = copyOf('tagEditorMarkup')
  const form = part<HTMLFormElement>('form', veil)
  const field = (name: string) => part<HTMLInputElement>(`[name=${name}]`, form)
  field('t').value = _zvTitle(item)
  field('a').value = _zvArtist(item)
  field('al').value = _zvTag(item)?.al || (item as { album?: string }).album || ''
  headWithCover(form, item)

  const done = (text: string) => {
    _dialogClose()
    listChanged()
    setStatus(text)
  }
  part('[data-act=cancel]', form).onclick = _dialogClose
  part('[data-act=clear]', form).onclick = () => {
    __zvTagDel(key)
    done('✎ 已清除标签，恢复原文件名')
  }
  for (const input of form.querySelectorAll('input')) {
    _imeBind(input)
    // The Enter that picks a word is none for the form.
    input.onkeydown = (e) => {
      if (e.key === 'Enter' && _imeBusyNow(input, e)) e.preventDefault()
    }
  }
  form.onsubmit = (e) => {
    e.preventDefault()
    const [t, a, al] = ['t', 'a', 'al'].map((name) => field(name).value.trim())
    if (!__zvTagSave(key, { t, a, al }, true)) return setStatus('⚠ 至少填一项')
    done(`✎ 标签已保存：${t || item.name}`)
  }
  _dialogShow(veil, field('t'))
  field('t').select()
}
