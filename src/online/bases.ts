/** Settles once the addresses of the libraries are known; never rejects. `anew` asks again: they may have
 *  changed. */
export const _onlineBaseReady = (_anew = false): Promise<void> => Promise.resolve()
