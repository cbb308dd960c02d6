/** Cuts long work into short tasks, so that the page draws and answers meanwhile:
 *    const pause = pauses()
 *    for (const song of songs) {
 *      …
 *      await pause()
 *    } */
export function pauses(workMs = 12) {
  let since = performance.now()
  return async () => {
    if (performance.now() - since < workMs) return
    await new Promise((resolve) => setTimeout(resolve))
    since = performance.now()
  }
}

/** Resolves when the page has nothing else to do, after `most` ms at the latest. */
export const idle = (most: number) =>
  new Promise<void>((resolve) => {
    // Out of sight nothing is held up, and browsers put off what is idle.
    if (document.hidden) resolve()
    else if ('requestIdleCallback' in window) requestIdleCallback(() => resolve(), { timeout: most })
    else setTimeout(resolve, 50)
  })
