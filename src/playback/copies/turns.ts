// Browsers open six connections to a server, and let whatever else the page asks for wait without a word. So a few songs
// load at a time, and the others wait for their turn.

const AT_ONCE = 3

interface Turn {
  key: string
  /** The user has just asked for this one: it comes first, and need not wait for a place. */
  first: boolean
  begin(): void
}
const waiting: Turn[] = []
let loading = 0

/** Does the work once it is the song's turn. */
export async function inTurn<T>(key: string, first: boolean, work: () => Promise<T>): Promise<T> {
  await new Promise<void>((begin) => join({ key, first, begin }))
  try {
    return await work()
  } finally {
    loading--
    next()
  }
}

/** The user asks for a song that may be waiting. */
export function comesFirst(key: string) {
  const at = waiting.findIndex((turn) => turn.key === key)
  for (const turn of at < 0 ? [] : waiting.splice(at, 1)) join({ ...turn, first: true })
}

function join(turn: Turn) {
  if (turn.first) waiting.unshift(turn)
  else waiting.push(turn)
  next()
}

function next() {
  const [turn] = waiting
  if (!turn || loading >= AT_ONCE + (turn.first ? 1 : 0)) return
  waiting.shift()
  loading++
  turn.begin()
}
