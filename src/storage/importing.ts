// While a page stores songs, the record names them, and their bytes are still to come: other pages must not take them for lost.
// A lock tells them. Where there are none, as over plain HTTP, whoever stores songs answers those who ask.

const NAME = 'zv-import'
const [ASK, ANSWER] = ['?', '!']
const ANSWER_MS = 1000

/** Songs are being stored until the function is called that this resolves to. */
export const importBegins = () =>
  new Promise<() => void>((begun) => {
    const hold = () => new Promise<void>(begun)
    const answer = () => {
      const line = openLine()
      line?.addEventListener('message', ({ data }) => data === ASK && line.postMessage(ANSWER))
      begun(() => line?.close())
    }
    // A site that may store nothing is refused locks, too.
    if (navigator.locks) navigator.locks.request(NAME, { mode: 'shared' }, hold).catch(answer)
    else answer()
  })

export async function whileImporting<T>(work: () => Promise<T>): Promise<T> {
  const end = await importBegins()
  return work().finally(end)
}

export async function isImporting() {
  const locks = await navigator.locks?.query().catch(() => null)
  return locks?.held?.some(({ name }) => name === NAME) ?? othersAnswer()
}

/** Older iPhones have none, nor has Firefox where the site may store nothing. */
function openLine() {
  try {
    return new BroadcastChannel(NAME)
  } catch {
    return null
  }
}

function othersAnswer() {
  const line = openLine()
  if (!line) return false
  return new Promise<boolean>((resolve) => {
    line.addEventListener('message', ({ data }) => data === ANSWER && resolve(true))
    setTimeout(resolve, ANSWER_MS, false)
    line.postMessage(ASK)
  }).finally(() => line.close())
}
