import { setText } from '../core/controls'
import { _zvDialog } from '../core/dialog/dialog'
import { startDoubleTap } from '../core/double_tap'
import { _imeBusyNow } from '../core/ime'
import { copyOf, part } from '../core/markup'
import { type Answer, ask, serverAt } from '../core/server/ask'
import { SITE_API_BASE, SITE_HOST } from '../settings'

/** Where the server of this page is. The public site only hands out files. */
export const serverBase = () => (location.hostname === SITE_HOST ? SITE_API_BASE : location.origin)
export const server = () => serverAt(serverBase())

/** The reply, or what went wrong as an error. */
export function must<T extends { ok?: boolean }>({ ok, status, value }: Answer<T & { error?: string }>): T {
  if (!ok || !value || value.ok === false) throw new Error(value?.error || `HTTP ${status}`)
  return value as T
}

/** Why a request failed, in words that everybody understands. */
export function why(error: unknown) {
  const { name = '', message = '' } = (error ?? {}) as Partial<Error>
  if (name === 'AbortError' || name === 'TimeoutError') return '服务器太久没有回应'
  return /failed to fetch|load failed|networkerror/i.test(message) ? '连不上服务器' : message || String(error)
}

let hiding = 0
export function toast(text: string, bad = false) {
  const line = part('#toast')
  line.textContent = text
  line.className = bad ? 'on bad' : 'on'
  clearTimeout(hiding)
  hiding = window.setTimeout(() => line.classList.remove('on'), 2600)
}

/** Writes only what has changed: texts that someone is marking stay as they are. */
export const put = (el: Element | string, text: string | number) =>
  setText(typeof el === 'string' ? part(`#${el}`) : el, String(text))

/** Colours a badge by its state. */
export function badge(id: string, text: string, state: '' | 'ok' | 'warn' | 'bad' = '') {
  const el = part(`#${id}`)
  put(el, text)
  for (const name of ['ok', 'warn', 'bad']) el.classList.toggle(name, name === state)
}

/** Fills the marked places of a row: `data-f` names the field. */
export function fields(row: HTMLElement, values: Record<string, string | number>) {
  for (const el of row.querySelectorAll<HTMLElement>('[data-f]'))
    put(el, values[el.dataset.f as string] ?? '')
}

interface Rows<T> {
  table: string
  /** Template of a row. */
  row: string
  /** Stands there when the list is empty. */
  none: string
  key: (item: T) => string
  fill: (row: HTMLElement, item: T) => void
}

/** Brings a table in line with a list. Rows that stay are changed in place: whoever has just pressed one of their
 *  buttons must find it there when the finger lifts. */
export function drawRows<T>({ table, row, none, key, fill }: Rows<T>, items: readonly T[]) {
  const body = part(`#${table} .rows`)
  if (!items.length) {
    if (body.firstElementChild?.className === 'none') {
      put(part('td', body), none)
      return
    }
    const cell = document.createElement('td')
    cell.colSpan = 9
    cell.textContent = none
    const line = document.createElement('tr')
    line.className = 'none'
    line.append(cell)
    return body.replaceChildren(line)
  }
  const old = new Map([...body.children].map((el) => [(el as HTMLElement).dataset.id, el as HTMLElement]))
  // First of all: a row that moves loses the focus, and the others needn't move once these are gone.
  const ids = new Set(items.map(key))
  for (const [id = '', el] of old) if (!ids.has(id)) el.remove()
  let next = body.firstElementChild
  for (const item of items) {
    const id = key(item)
    const kept = old.get(id)
    old.delete(id)
    const el = kept ?? copyOf(row)
    el.dataset.id = id
    fill(el, item)
    if (el === next) next = next.nextElementSibling
    else body.insertBefore(el, next)
  }
  // Whatever is left has no item, as where two of them had the same key.
  while (next) {
    const gone = next
    next = next.nextElementSibling
    gone.remove()
  }
}

/** Asks for a line of text; nothing happens when the user cancels. */
export function askText(question: string, value: string, done: (text: string) => void) {
  const field = document.createElement('input')
  const text = _zvDialog(null, question, ['确定', '取消'], [() => done(field.value), null])
  if (!text) return
  field.className = 'field'
  field.value = value
  field.style.marginBottom = 'var(--s4)'
  field.setAttribute('aria-label', question)
  field.onkeydown = (e) => {
    if (e.key !== 'Enter' || _imeBusyNow(field, e)) return
    e.preventDefault()
    part('.ask-row .btn', text.parentElement as HTMLElement).click()
  }
  text.after(field)
  field.focus()
  field.select()
}

export const confirmed = (question: string, yes: string, done: () => void) =>
  void _zvDialog(null, question, [yes, '取消'], [done, null])

export function startPage() {
  startDoubleTap()
  // Touch screens get larger controls and no blur.
  document.documentElement.classList.toggle('zv-touch', matchMedia('(pointer: coarse)').matches)
  const out = part('#btnOut')
  out.hidden = !document.body.classList.contains('signed-in')
  out.onclick = async () => {
    try {
      must(await ask(server(), 'POST /api/owner/sign-out'))
      location.reload()
    } catch (error) {
      toast(`退出失败：${why(error)}`, true)
    }
  }
}
