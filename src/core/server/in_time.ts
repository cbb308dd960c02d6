/** Gives work with a server up after that time, or when the caller does. The limit counts for all of the reply: a bad line
 *  may stop in the middle of it. Rejects with an AbortError then, if the work heeds its signal. */
export async function inTime<T>(
  ms: number,
  work: (signal: AbortSignal) => Promise<T>,
  caller?: AbortSignal,
): Promise<T> {
  const stop = new AbortController()
  const end = () => stop.abort()
  // The files of an upload take as long as they take: there the limit is Infinity, which no timer knows.
  const timer = ms < Infinity ? setTimeout(end, ms) : 0
  if (caller?.aborted) end()
  caller?.addEventListener('abort', end)
  try {
    return await work(stop.signal)
  } finally {
    clearTimeout(timer)
    caller?.removeEventListener('abort', end)
  }
}
