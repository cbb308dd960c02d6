/** Settles once the addresses of the libraries are known; never rejects. */
export const _onlineBaseReady = (): Promise<void> => Promise.resolve()
