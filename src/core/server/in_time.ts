/** Gives work with a server up after that time. The limit counts for all of the reply: a bad line may stop in the middle
 *  of it. Rejects with an AbortError then, if the work heeds the signal. */
export async function inTime<T>(ms: number, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
  const stop = new AbortController()
  const timer = setTimeout(() => stop.abort(), ms)
  try {
    return await work(stop.signal)
  } finally {
    clearTimeout(timer)
  }
}
