import { readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { LIBRARY_PANEL_NAME, PANEL_NAME } from '../src/settings'
import type { Call } from './http'

// Built beside the player's files, not among them: nobody else may have these pages.
const root = join(dirname(fileURLToPath(import.meta.url)), 'owner')

export type PageName = 'monitor' | 'library'
const titles: Record<PageName, [mark: string, title: string]> = {
  monitor: ['__ZV_PANEL_NAME__', PANEL_NAME],
  library: ['__ZV_LIB_NAME__', LIBRARY_PANEL_NAME],
}

/** `signedIn`: with the key. Who sits at the machine has nothing to sign out of. */
export async function sendOwnerPage({ req, res }: Call, name: PageName, signedIn: boolean) {
  const [mark, title] = titles[name]
  const html = (await readFile(join(root, `${name}.html`), 'utf8')).replaceAll(mark, title)
  const body = Buffer.from(signedIn ? html.replace('<body>', '<body class="signed-in">') : html)
  res.writeHead(200, {
    'content-type': 'text/html; charset=utf-8',
    'content-length': body.length,
    'cache-control': 'no-store',
    'content-security-policy': "frame-ancestors 'none'",
  })
  res.end(req.method === 'HEAD' ? undefined : body)
}
