// An order with a place in it. Its songs stand in a row, the next one first; whoever has had his turn, because he was heard or
// passed over, goes to its end.

export interface Order {
  readonly keys: readonly string[]
  readonly random: boolean
  /** The song that had its turn last. */
  readonly last: string
  readonly row: readonly string[]
  /** Shuffled, it is dealt anew when each has had his turn: so many are left. */
  readonly left: number
}

/** Begins after that song; with the first one if that is not in it. */
export function begin(keys: readonly string[], random: boolean, last: string): Order {
  const at = keys.indexOf(last)
  const others = [...keys.slice(at + 1), ...keys.slice(0, Math.max(0, at))]
  if (random) shuffle(others)
  return { keys, random, last, row: at < 0 ? others : [...others, last], left: others.length }
}

function shuffle(keys: string[]) {
  for (let i = keys.length - 1; i > 0; i--) {
    const j = Math.floor(Math.random() * (i + 1))
    ;[keys[i], keys[j]] = [keys[j] as string, keys[i] as string]
  }
}

const toEnd = (row: readonly string[], song: string) => [...row.filter((key) => key !== song), song]

/** The song has its turn, if it is one of them. In shuffle the others keep theirs: what is away comes as soon as it is back. */
export function turnOf(order: Order, song: string): Order {
  const { keys, random, row, last } = order
  if (!row.includes(song)) return order
  if (!random) return begin(keys, random, song)
  const left = order.left - Number(row.slice(0, order.left).includes(song))
  if (left) return { ...order, last: song, left, row: toEnd(row, song) }
  const anew = begin(keys, random, song)
  // The new round begins with neither of the last two: between them there may have been no sound.
  return keys.includes(last) ? { ...anew, row: toEnd(toEnd(anew.row, last), song) } : anew
}

/** The same order, unless its songs are others by now. Where they stand is nothing to shuffle. */
export function renewed(order: Order, keys: readonly string[], random: boolean, last = order.last): Order {
  const isAlike = random === order.random && keys.length === order.keys.length
  if (isAlike && keys.every((key, i) => key === order.keys[i])) return order
  const known = new Set(random ? order.keys : [])
  return isAlike && keys.every((key) => known.has(key)) ? { ...order, keys } : begin(keys, random, last)
}
