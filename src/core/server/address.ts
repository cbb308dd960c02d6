/** A server's address as requests use it, in one spelling and without a slash at its end; empty when it is none. Options
 *  would swallow the path of each request, and below `/api` lies what a server has to tell, or what strangers have stored
 *  there: that must not speak for it. */
export function _onlineBaseClean(value: unknown): string {
  const text = typeof value === 'string' ? value.trim() : ''
  if (!/^https?:\/\//i.test(text)) return ''
  try {
    const { href, origin, pathname } = new URL(text)
    return href === origin + pathname && !/\/api(\/|$)/.test(pathname) ? href.replace(/\/+$/, '') : ''
  } catch {
    return ''
  }
}
