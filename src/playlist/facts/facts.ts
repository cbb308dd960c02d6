import { _zvDialog } from '../../core/dialog/dialog'

// Dialogs that tell facts. Their text is written as lines, and laid out here: name and value, headings, counted things.

const el = (look: string, ...content: (string | Node)[]) => {
  const one = document.createElement('span')
  one.className = look
  one.append(...content)
  return one
}

const tagged = (tag: 'b' | 'bdi', text: string) => {
  const one = document.createElement(tag)
  one.textContent = text
  if (tag === 'bdi') one.translate = false // a name
  return one
}

/** "🎤 歌手 97 位" as a tile with its number in large. */
function tally(text: string) {
  const [, name = '', count, more] = /^(.*?) ?(\d[^（]*)(.*)$/s.exec(text) ?? []
  if (!count) return el('tally', text)
  const words = count.split(/(\d+)/).map((one, i) => (i % 2 ? tagged('b', one) : one))
  return el('tally', el('', name), ' ', ...words, ...(more ? [el('tally-more', more)] : []))
}

function line(text: string, title: string) {
  if (!text || text === title || text === '📚 曲库总览') return el('unseen', text)
  if (/^(本机|⏱|🎤|📁) ?\S* ?\d+ ./u.test(text)) return el('tallies num', ...text.split(' · ').map(tally))
  if (/^(📦|🩺|📅|📆|🎧)/u.test(text)) return el('fact-head', text)
  const [, rank, song, times] = /^( *\d+\. )(.+) · (\d+ 次)$/s.exec(text) ?? []
  // Names in scripts that run the other way would take their numbers along.
  if (rank && song && times)
    return el('fact fact-song', el('cut', rank, tagged('bdi', song)), el('num', times))
  const [, span, sum] = /^(\S+) · (共 .+)$/.exec(text) ?? []
  if (span && sum) return el('fact', el('', span), el('num', sum))
  const [, dot = '', name, value] = /^(· )?([^：]{1,12}：|(?:🔥 )?\S+ (?=\d))(.+)$/su.exec(text) ?? []
  if (!name || !value) return el('fact-tip', text)
  const told = el('num', value)
  told.translate = !/^(歌名|歌手|专辑|文件)：/.test(name)
  return el('fact', el('', ...(dot ? [el('unseen', dot)] : []), name), told)
}

/** Lays a text out in a dialog's paragraph. */
export function layFacts(body: HTMLElement, text: string, title = '') {
  body.className = 'facts'
  body.replaceChildren(...text.split('\n').map((one) => line(one, title)))
}

/** A dialog with these facts; the last button is what most people want. */
export function factsDialog(...[title, text, buttons, onBtn]: Parameters<typeof _zvDialog>) {
  const body = _zvDialog(title, text, buttons, onBtn)
  if (!body) return
  layFacts(body, text, title ?? '')
  if (!buttons || buttons.at(-1) === '知道了')
    body.parentElement?.querySelector('.ask-row')?.lastElementChild?.classList.add('main')
  return body
}
