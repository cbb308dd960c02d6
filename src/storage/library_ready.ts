export let _plLibReadyResolve = () => {}
/** Opens once the start has ended its search for stored songs, with or without success. Whoever needs the restored
 *  list, or writes what the restore reads, waits for it. */
export const _plLibReady = new Promise<void>((resolve) => {
  _plLibReadyResolve = resolve
})
