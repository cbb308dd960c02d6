import { copyOf } from '../core/markup'

/** What stands in the list's place when it has no rows: lines, the last of them small when it is a `tip`, and what
 *  the user can do about it. */
export function listNotice(
  lines: readonly (string | Node)[],
  { tip, actions = [] }: { tip?: string | Node; actions?: readonly NoticeAction[] } = {},
) {
  const el = copyOf('plNoticeMarkup', '.pl-empty')
  const line = (content: string | Node, look = '') => {
    const one = document.createElement('p')
    one.className = look
    one.append(content)
    return one
  }
  el.append(...lines.map((content) => line(content)))
  if (tip) el.append(line(tip, 'pl-empty-tip'))
  if (actions.length) {
    const acts = copyOf('plNoticeMarkup', '.pl-empty-acts')
    acts.append(...actions.map(button))
    el.append(acts)
  }
  return el
}

export interface NoticeAction {
  text: string
  run(): void
  id?: string
  /** What most people want here. */
  main?: boolean
}

function button({ text, run, id, main }: NoticeAction) {
  const el = copyOf('plNoticeMarkup', '.pl-act')
  el.textContent = text
  if (id) el.id = id
  if (main) el.classList.add('main')
  el.onclick = (e) => {
    e.stopPropagation()
    run()
  }
  return el
}
