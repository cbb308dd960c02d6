// An order with a place in it: its songs stand in a row, the next one first. Who has had his turn goes to the end.

export interface Order {
  readonly keys: readonly string[]
  readonly random: boolean
  /** The song that had its turn last. */
  readonly last: string
  readonly row: readonly string[]
  /** Shuffled, it is dealt anew when each has had his turn: so many are left. */
  readonly left: number
  /** Was away when its turn came, and was not heard: it comes as soon as it can. */
  readonly due?: string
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

/** The song has its turn. Shuffle leaves the others where they are: what is away comes as soon as it is back. */
export function turnOf(order: Order, song: string): Order {
  const { keys, random, row, last } = order
  const left = order.left - Number(row.slice(0, order.left).includes(song))
  const due = order.due === song ? undefined : order.due
  if (random && left) return { ...order, due, last: song, left, row: toEnd(row, song) }
  const anew = begin(keys, random, song)
  // Between the last two of them there may have been no sound.
  return random && row.includes(last) ? { ...anew, row: toEnd(toEnd(anew.row, last), song) } : anew
}

export const stillDue = (order: Order, due: string): Order =>
  order.row.includes(due)
    ? { ...order, due, row: [due, ...order.row.filter((key) => key !== due)], left: order.left + 1 }
    : order

/** The order as it is now, after that song: the user may have gone there by himself. */
export function after(order: Order, keys: readonly string[], random: boolean, song: string): Order {
  const isSame = keys.length === order.keys.length && keys.every((key, i) => key === order.keys[i])
  if (!isSame) return begin(keys, random, song)
  if (random !== order.random) return stillDue(begin(keys, random, song), order.due ?? '')
  return song === order.last ? order : turnOf(order, song)
}
