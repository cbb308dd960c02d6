/** An address as requests use it, without a slash at its end; empty when it is none. */
export function _onlineBaseClean(value: unknown): string {
  const text = typeof value === 'string' ? value.trim().replace(/\/+$/, '') : ''
  return /^https?:\/\//i.test(text) ? text : ''
}
