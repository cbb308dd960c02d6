import { _isRot90 } from '../core/page'
import { _runLog } from '../core/runlog/runlog'
import { clamp } from '../core/text'

// How the long sheets at the side scroll: elastic at their lower end, and by their heading too.

const RETURN_MS = 280
const WHEEL_REST_MS = 160

const room = (body: HTMLElement) => body.scrollHeight - body.clientHeight
const atBottom = (body: HTMLElement) => body.scrollTop >= room(body) - 2

/** Lets a scroll area be pulled past its end; it springs back. */
export function _edgeBounce(body: HTMLElement | null, most = 54) {
  if (!body || body.dataset.bounce) return
  body.dataset.bounce = '1'
  let off = 0
  let frame = 0
  let wheelRest = 0
  let startY = 0

  const pull = (to: number) => {
    cancelAnimationFrame(frame)
    off = clamp(to, -most, 0)
    const shown = off < -0.5
    body.style.transform = shown ? `translateY(${off.toFixed(1)}px)` : ''
    body.style.clipPath = shown ? `inset(${(-off).toFixed(1)}px 0 0)` : '' // the heading above stays clear
  }
  const back = () => {
    const from = off
    if (from > -0.5) return pull(0)
    const began = performance.now()
    const step = (now: number) => {
      const p = clamp((now - began) / RETURN_MS, 0, 1)
      pull(from * (1 - p) ** 2)
      if (p < 1) frame = requestAnimationFrame(step)
    }
    frame = requestAnimationFrame(step)
  }

  body.addEventListener(
    'wheel',
    (e) => {
      if (_isRot90()) return
      if (e.deltaY < 0) return pull(0)
      if (!e.deltaY || !atBottom(body)) return
      e.preventDefault()
      pull(off - Math.min(26, e.deltaY * 0.25))
      clearTimeout(wheelRest)
      wheelRest = window.setTimeout(back, WHEEL_REST_MS)
    },
    { passive: false },
  )
  const begin = (e: TouchEvent) => {
    startY = e.touches.length === 1 ? (e.touches[0]?.clientY ?? 0) : Number.NaN
  }
  body.addEventListener('touchstart', begin, { passive: true })
  body.addEventListener(
    'touchmove',
    (e) => {
      const dy = (e.touches[0]?.clientY ?? Number.NaN) - startY
      if (_isRot90() || Number.isNaN(dy)) return
      if (dy > 0) pull(0)
      else if (dy < 0 && atBottom(body)) {
        if (e.cancelable) e.preventDefault()
        pull(dy * 0.42)
      }
    },
    { passive: false },
  )
  body.addEventListener('touchend', back, { passive: true })
  body.addEventListener('touchcancel', back, { passive: true })
}

/** A drag on a heading scrolls the body: some phones do not pass it on. */
function _headerTouchProxy(header: HTMLElement | null, body: HTMLElement | null) {
  if (!header || !body || header.dataset.proxy) return
  header.dataset.proxy = '1'
  let start: { y: number; top: number } | null = null

  header.addEventListener(
    'touchstart',
    (e) => {
      const onControl = (e.target as Element).closest('button, a, [role=button]')
      const touch = e.touches[0]
      start = touch && e.touches.length === 1 && !onControl ? { y: touch.clientY, top: body.scrollTop } : null
    },
    { passive: true },
  )
  header.addEventListener(
    'touchmove',
    (e) => {
      if (!start || !e.touches[0]) return
      const dy = e.touches[0].clientY - start.y
      body.scrollTop = clamp(start.top - dy, 0, room(body))
      if (Math.abs(dy) > 6 && e.cancelable) e.preventDefault()
    },
    { passive: false },
  )
  const end = () => {
    start = null
  }
  header.addEventListener('touchend', end, { passive: true })
  header.addEventListener('touchcancel', end, { passive: true })
}

/** Some phones swallow a swipe inside a sheet. The log then tells where. */
function watchFrozen(body: HTMLElement, tag: string) {
  let start = { y: 0, top: 0, at: 0, hit: '' }
  let far = 0
  let moved = false
  body.addEventListener(
    'touchstart',
    (e) => {
      const touch = e.touches[0]
      if (!touch || e.touches.length > 1) return
      const el = e.target as Element
      const hit = `${el.localName}${el.id && `#${el.id}`}${el.classList[0] ? `.${el.classList[0]}` : ''}`
      start = { y: touch.clientY, top: body.scrollTop, at: e.timeStamp, hit }
      far = 0
      moved = false
    },
    { passive: true },
  )
  body.addEventListener(
    'touchmove',
    (e) => {
      far = Math.max(far, Math.abs((e.touches[0]?.clientY ?? start.y) - start.y))
      moved ||= Math.abs(body.scrollTop - start.top) > 2
    },
    { passive: true },
  )
  body.addEventListener(
    'touchend',
    (e) => {
      if (moved || far < 40 || e.timeStamp - start.at > 1600 || body.scrollTop <= 1 || atBottom(body)) return
      _runLog(
        'panfreeze',
        `p=${tag} dy=${Math.round(far)} st=${Math.round(body.scrollTop)}/${body.scrollHeight}/${body.clientHeight} ` +
          `ta=${getComputedStyle(body).touchAction} rot=${_isRot90() ? 1 : 0} hit=${start.hit}`,
      )
    },
    { passive: true },
  )
}

export function startSheetScroll() {
  const find = (name: string) => document.querySelector<HTMLElement>(`.${name}`)
  for (const [name, tag] of [
    ['skin-body', 'skin'],
    ['sheetScroll', 'set'],
    ['abt-body', 'about'],
  ] as const) {
    const body = find(name)
    if (!body) continue
    _edgeBounce(body)
    watchFrozen(body, tag)
  }
  _headerTouchProxy(find('sc-top'), find('skin-body'))
  _headerTouchProxy(find('abt-header'), find('abt-body'))
}
