// An order with a place in it. Its songs stand in a row, the next one first; whoever has had his turn, because he was heard or
// passed over, goes to its end.

export interface Order {
  readonly keys: readonly string[]
  readonly random: boolean
  /** The song that had its turn last. */
  readonly last: string
  readonly row: readonly string[]
  /** Shuffled, it is dealt anew when each that can be heard has had his turn: so many are left. */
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

export const toEnd = (row: readonly string[], song: string) =>
  row.includes(song) ? [...row.filter((key) => key !== song), song] : row

/** The song is the next one, if it is one of them. */
export const toFront = (order: Order, song: string): Order => ({
  ...order,
  row: order.row.includes(song) ? [song, ...order.row.filter((key) => key !== song)] : order.row,
})

/** The song has its turn, if it is one of them. In shuffle the others keep theirs: what is away comes as soon as it is back.
 *  `isThere`: whether that one can be heard. */
export function turnOf(order: Order, song: string, isThere: (key: string) => boolean): Order {
  const { keys, random, row, last } = order
  if (!row.includes(song)) return order
  if (!random) return begin(keys, random, song)
  const due = row.slice(0, order.left).filter((key) => key !== song)
  if (due.some(isThere)) return { ...order, last: song, left: due.length, row: toEnd(row, song) }
  // What is away is still due. Else a new round begins with neither of the last two: between them there may have been no sound.
  const away = new Set(due)
  const dealt = begin(keys, random, song).row.filter((key) => !away.has(key))
  return { ...order, last: song, left: keys.length - 1, row: [...due, ...toEnd(toEnd(dealt, last), song)] }
}

/** The same order, unless its songs are others by now. Where they stand is nothing to shuffle. */
export function renewed(order: Order, keys: readonly string[], random: boolean, last = order.last): Order {
  const isAlike = random === order.random && keys.length === order.keys.length
  if (isAlike && keys.every((key, i) => key === order.keys[i])) return order
  const known = new Set(random ? order.keys : [])
  return isAlike && keys.every((key) => known.has(key)) ? { ...order, keys } : begin(keys, random, last)
}
