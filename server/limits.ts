import { busiest } from './busiest'
import { Refusal } from './http'
import type { Store } from './store'

const tooMany = (until: number) =>
  new Refusal(429, `试得太多了，请 ${Math.ceil((until - performance.now()) / 60_000)} 分钟后再试`)

/** The time by which logins grow old, ms. It passes only while the server runs: the machine's clock may be years off. */
export function runningTime(store: Store) {
  // Earlier versions noted visits by that clock.
  const visit = 'select max(at) as at from places where at < ?'
  const kept = store.setting('time') ?? store.get<{ at: number | null }>(visit, Date.now())?.at ?? Date.now()
  const began = Number(kept) - performance.now()
  let saved = 0
  return () => {
    const now = Math.floor(began + performance.now())
    if (now < saved + 600_000) return now
    saved = now
    try {
      store.set('time', `${now}`)
    } catch {
      // A full disk: the next time.
    }
    return now
  }
}

/** Something for each key that is forgotten after that time, and sooner when there are very many. */
function forAWhile<T extends object>(span: number, fresh: () => T) {
  const open = new Map<string, T & { until: number }>()
  const get = (key: string) => {
    const kept = open.get(key)
    return kept && kept.until > performance.now() ? kept : undefined
  }
  return {
    get,
    make(key: string) {
      const kept = get(key)
      if (kept) return kept
      const entry = { ...fresh(), until: performance.now() + span }
      // The oldest come first.
      open.delete(key)
      open.set(key, entry)
      for (const old of open.keys())
        if (open.size > 10_000) open.delete(old)
        else break
      return entry
    },
  }
}

/** Lets each key fail a few times in ten minutes. An attempt counts until it has succeeded, so that many at once gain
 *  nothing. */
export function limit(most: number, span = 600_000) {
  const open = forAWhile(span, () => ({ count: 0 }))
  return {
    take(key: string) {
      const entry = open.make(key)
      if (entry.count >= most) throw tooMany(entry.until)
      entry.count++
    },
    succeeded(key: string) {
      const entry = open.get(key)
      if (entry) entry.count--
    },
  }
}

/** Lets each key guess a few different things in ten minutes. A wrong guess counts once, however often it comes, and what
 *  was right stays open. */
export function guesses(most: number, span = 600_000) {
  const open = forAWhile(span, () => ({ wrong: new Set<string>() }))
  const right = new Set<string>()
  return async (key: string, guess: string, isRight: () => boolean | Promise<boolean>) => {
    const known = `${key} ${guess}`
    if (right.has(known)) return isRight()
    const { wrong, until } = open.make(key)
    if (wrong.size >= most && !wrong.has(guess)) throw tooMany(until)
    // Until it turns out to be right, so that many at once gain nothing.
    wrong.add(guess)
    const found = await isRight()
    if (!found) return false
    wrong.delete(guess)
    right.add(known)
    for (const old of right) if (right.size > 10_000) right.delete(old)
    return true
  }
}

/** Who has taken so long to bring his things gives way to those who wait, ms. */
const DAWDLED = 20_000
const MOST_WAITING = 100

interface Place {
  key: string
  since: number
  /** Sends the visitor away; not once he has brought everything. */
  end?: (() => void) | undefined
}

/** Lets few visitors in at a time, and fewer of one key. The others wait, and the key that has the fewest places goes
 *  first; of several the one whose last turn was longest ago. */
export function places(most: number, ofOne: number) {
  const taken: Place[] = []
  const waiting: { place: Place; enter: () => void; refuse: (why: Refusal) => void }[] = []
  const count = (key: string) => taken.filter((place) => place.key === key).length

  function next() {
    const [first] = waiting
      .filter(({ place: { key } }) => count(key) < ofOne)
      .sort((a, b) => count(a.place.key) - count(b.place.key))
    if (!first) return
    if (taken.length < most) {
      waiting.splice(waiting.indexOf(first), 1)
      first.place.since = performance.now()
      taken.push(first.place)
      return first.enter()
    }
    const latest = performance.now() - DAWDLED
    taken.find(({ key, since, end }) => end && since < latest && key !== first.place.key)?.end?.()
  }

  /** `end` sends the visitor away, until `work` calls `complete`: it no longer waits for him. */
  return async <T>(key: string, work: (complete: () => void) => Promise<T>, end?: () => void): Promise<T> => {
    const place: Place = { key, since: 0, end }
    const timer = setInterval(next, 1000)
    await new Promise<void>((enter, refuse) => {
      waiting.push({ place, enter, refuse })
      next()
      if (waiting.length <= MOST_WAITING) return
      const keyOf = (one: (typeof waiting)[number]) => one.place.key
      const last = waiting.map(keyOf).lastIndexOf(busiest(waiting, keyOf))
      waiting.splice(last, 1)[0]?.refuse(new Refusal(429, '服务器正忙，请稍后再试'))
    }).finally(() => clearInterval(timer))
    try {
      return await work(() => {
        place.end = undefined
      })
    } finally {
      taken.splice(taken.indexOf(place), 1)
      // Whoever asks on and on goes behind the others.
      waiting.sort((a, b) => Number(a.place.key === key) - Number(b.place.key === key))
      next()
    }
  }
}

/** Does at most so many things at a time, in the order in which they came. */
export function few(most: number) {
  const waiting: (() => void)[] = []
  let busy = 0
  return async <T>(work: () => Promise<T>): Promise<T> => {
    if (busy < most) busy++
    else await new Promise<void>((go) => waiting.push(go))
    try {
      return await work()
    } finally {
      // Hands its place on.
      const next = waiting.shift()
      if (next) next()
      else busy--
    }
  }
}

/** Does one thing after the other. */
export const queue = () => few(1)
