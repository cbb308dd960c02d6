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
