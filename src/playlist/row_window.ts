/** A list of any length, of whose rows only those in sight are in the page, and some around them. */
export interface RowWindow<T> {
  /** Takes the list's place among the children of the scrolling element. */
  readonly body: HTMLElement
  /** Shows these rows. Elements that would look the same stay, with their focus and what is pressed.
   *  `scrollTo`: where the list then stands; by default it stays where it is. */
  draw(rows: readonly T[], scrollTo?: number): void
  /** After a scroll or a change of size. Tells whether rows came or went. */
  fill(): boolean
  /** Shows the same rows in another order: their elements move with them. */
  reorder(rows: readonly T[]): void
  /** The rows in the order shown. */
  rows(): readonly T[]
  /** The rows that are in the page now. */
  inPage(): { el: HTMLElement; row: T; index: number }[]
  /** The rows in sight, when the list was last drawn or scrolled. */
  inSight(): readonly T[]
  readonly pitch: number
  /** Where the list stood when it was last drawn or scrolled. */
  readonly top: number
  /** The row that an element lies in. */
  rowOf(el: Element): { row: T; index: number } | undefined
  /** Scrolls to a row, as little as possible or until it stands in the middle, and returns its element. */
  reveal(index: number, middle?: boolean): HTMLElement | undefined
}

/** Up to here all rows are in the page: the browser's own search finds them. More would hold up a search. */
const WHOLE = 40
/** Rows on each side that a fast finger may reach before the next frame. */
const AROUND = 14
/** So many come and go together. */
const STEP = 6

/** How much of the list's lower end lies under what floats there. */
export const coveredBelow = (list: HTMLElement) =>
  Number.parseFloat(getComputedStyle(list).scrollPaddingBottom) || 0

/** All rows must be equally high. */
export function rowWindow<T>(list: HTMLElement, make: (row: T) => HTMLElement): RowWindow<T> {
  const body = document.createElement('div')
  body.className = 'pl-rows'
  const looks = new WeakMap<Element, string>()
  let rows: readonly T[] = []
  /** The rows in the page, and the index of the first. */
  let els: HTMLElement[] = []
  let from = 0
  let pitch = 0
  /** Where the list stood when it was last asked, and its height: each question lays out the page. */
  let seen = { top: 0, room: 0 }
  const look = () => {
    seen = { top: list.scrollTop, room: list.clientHeight }
  }

  const build = (index: number) => {
    const el = make(rows[index] as T)
    looks.set(el, el.outerHTML)
    el.setAttribute('aria-posinset', String(index + 1))
    return number(el)
  }
  const number = (el: HTMLElement) => {
    el.setAttribute('aria-setsize', String(rows.length))
    return el
  }
  const drop = (gone: HTMLElement[]) => {
    for (const el of gone) {
      // The keys go on from the list itself.
      if (el.contains(document.activeElement)) list.focus({ preventScroll: true })
      el.remove()
    }
  }
  const wanted = () => {
    if (rows.length <= WHOLE) return [0, rows.length] as const
    // What stands above the rows is lower than the rows around.
    const top = Math.min(seen.top, rows.length * pitch - seen.room)
    const first = Math.floor(top / pitch / STEP) * STEP - AROUND
    const last = Math.ceil((top + seen.room) / pitch / STEP) * STEP + AROUND
    return [Math.min(Math.max(0, first), rows.length), Math.max(0, Math.min(rows.length, last))] as const
  }

  function fill() {
    look()
    measure()
    return arrange()
  }
  /** On a phone that is turned the rows get another height: the list stays at its song. */
  function measure() {
    const now = els[0]?.offsetHeight
    if (!now || now === pitch) return
    const top = (seen.top / pitch) * now
    pitch = now
    body.style.height = `${rows.length * pitch}px`
    body.style.paddingTop = `${from * pitch}px`
    list.scrollTop = top
    look()
  }
  function arrange() {
    const [first, end] = wanted()
    if (first === from && end === from + els.length) return false
    if (first >= from + els.length || end <= from) {
      drop(els)
      els = []
      from = first
    }
    if (from < first) {
      drop(els.splice(0, first - from))
      from = first
    }
    if (from + els.length > end) drop(els.splice(end - from))
    const before = Array.from({ length: from - first }, (_, i) => build(first + i))
    const after = Array.from({ length: end - from - els.length }, (_, i) => build(from + els.length + i))
    body.prepend(...before)
    body.append(...after)
    els = [...before, ...els, ...after]
    from = first
    body.style.paddingTop = `${from * pitch}px`
    return true
  }

  function draw(next: readonly T[], scrollTo?: number) {
    rows = next
    if (els.length > rows.length - from) drop(els.splice(Math.max(0, rows.length - from)))
    if (!els.length) {
      from = 0
      body.style.paddingTop = ''
    }
    if (rows.length && !els.length) {
      els = [build(0)]
      body.append(...els)
    }
    pitch ||= els[0]?.offsetHeight ?? 0
    body.style.height = `${rows.length * pitch}px`
    if (scrollTo !== undefined) list.scrollTop = scrollTo
    if (scrollTo !== undefined || !seen.room) look()
    const [first, end] = wanted()
    els = els.map((old, i) => {
      const index = from + i
      if (index < first || index >= end) return old // leaves at once
      const fresh = build(index)
      if (looks.get(old) === looks.get(fresh)) return number(old)
      const focused = old.contains(document.activeElement)
      old.replaceWith(fresh)
      if (focused) fresh.focus({ preventScroll: true })
      return fresh
    })
    arrange()
  }

  function reorder(next: readonly T[]) {
    const before = new Map(els.map((el, i) => [rows[from + i], el]))
    const focused = document.activeElement as HTMLElement | null
    rows = next
    look()
    const [first, end] = wanted()
    from = first
    els = next.slice(first, end).map((row, i) => {
      const el = before.get(row)
      before.delete(row)
      el?.setAttribute('aria-posinset', String(first + i + 1))
      return el ?? build(first + i)
    })
    drop([...before.values()])
    // One that has its place keeps the focus and what is pressed.
    for (const [i, el] of els.entries())
      if (body.children[i] !== el) body.insertBefore(el, body.children[i] ?? null)
    body.style.paddingTop = `${from * pitch}px`
    if (focused?.isConnected) focused.focus({ preventScroll: true })
  }

  return {
    body,
    draw,
    fill,
    reorder,
    rows: () => rows,
    inPage: () => els.map((el, i) => ({ el, row: rows[from + i] as T, index: from + i })),
    inSight: () => rows.slice(Math.floor(seen.top / pitch), Math.ceil((seen.top + seen.room) / pitch)),
    get pitch() {
      return pitch
    },
    get top() {
      return seen.top
    },
    rowOf(el) {
      const index = from + els.findIndex((row) => row.contains(el))
      return index < from ? undefined : { row: rows[index] as T, index }
    },
    reveal(index, middle) {
      const top = body.offsetTop + index * pitch
      const room = list.clientHeight - pitch - coveredBelow(list)
      if (middle) list.scrollTop = top - room / 2
      else list.scrollTop = Math.min(top, Math.max(list.scrollTop, top - room))
      fill()
      return els[index - from]
    },
  }
}
