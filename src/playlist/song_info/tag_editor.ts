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
  const shown = {
    t: _zvTitle(item),
    a: _zvArtist(item),
    al: _zvTag(item)?.al || (item as { album?: string }).album || '',
  }
  for (const [name, text] of Object.entries(shown)) field(name).value = text
  headWithCover(form, item)

  const done = (text: string) => {
    _dialogClose()
    listChanged()
    setStatus(text)
  }
  part('[data-act=cancel]', form).onclick = _dialogClose
  part('[data-act=clear]', form).onclick = () => {
    __zvTagDel(key)
    done(`✎ 已清除标签，恢复${_zvTag(item)?.t ? '文件里的标签' : '原文件名'}`)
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
    const texts = Object.keys(shown).map((name) => [name, field(name).value.trim()] as const)
    if (!texts.some(([, text]) => text)) return setStatus('⚠ 至少填一项')
    // What he left as it was may still get better words, from the file.
    const changed = texts.filter(([name, text]) => text !== shown[name as keyof typeof shown])
    if (changed.length) __zvTagSave(key, Object.fromEntries(changed), true)
    done(`✎ 标签已保存：${_zvTitle(item)}`)
  }
  _dialogShow(veil, field('t'))
  field('t').select()
}
