import { createHash } from 'node:crypto'
import { options } from './options'

/** Browsers that can run compiled formulas only together with scripts from text. */
const OLD =
  /Chrom(e|ium)\/([1-8]?\d|9[0-6])\.|(iPhone|iPad|iPod).* OS (\d|1[0-5])_|Version\/(\d|1[0-5])\.[.\d]* (Mobile\/\w+ )?Safari/

/** What a page may load and run: scripts of its own only, but songs, pictures and sockets of every library, relay and
 *  desktop that its user names, over plain HTTP too. */
export function policyOf(html: string, agent = '') {
  const own = [...html.matchAll(/<script>([\s\S]*?)<\/script>/g)].map(
    ([, script = '']) => `'sha256-${createHash('sha256').update(script).digest('base64')}'`,
  )
  // A page may be told to fetch its application from there.
  const mirror = options.public && new URL(options.public).origin
  const formulas = OLD.test(agent) ? "'unsafe-eval'" : "'wasm-unsafe-eval'"
  const anywhere = 'http: https: data: blob:'
  return [
    "default-src 'self'",
    `script-src ${["'self'", ...own, formulas, mirror].filter(Boolean).join(' ')}`,
    "worker-src 'self' blob:",
    "style-src 'self' 'unsafe-inline'",
    `img-src ${anywhere}`,
    `media-src ${anywhere}`,
    `connect-src ${anywhere} ws: wss:`,
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'self'",
    "frame-ancestors 'self'",
  ].join('; ')
}
