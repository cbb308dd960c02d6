import { execFile } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, inject, test } from 'vitest'
import { tone } from './tone'

const safari = (system: string, mobile = '') =>
  `Mozilla/5.0 (${system} like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/18.6${mobile} Safari/604.1`

/** The browser has forgotten by then that the user has touched the page. */
const SEARCH_S = 8
const MISSING = 3

test.concurrent.for([
  ['iPhone', safari('iPhone; CPU iPhone OS 18_6', ' Mobile/15E148')],
  ['Mac', safari('Macintosh; Intel Mac OS X 10_15_7')],
] as const)('Safari, %s: a song sounds after a long search', async ([, agent], { skip, onTestFinished }) => {
  const home = mkdtempSync(join(tmpdir(), 'qiravo-safari-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true }))
  const song = join(home, 'song.wav')
  writeFileSync(song, new Uint8Array(await tone('song', 60).arrayBuffer()))
  const args = ['test/safari.py', inject('localhost'), song, agent, String(SEARCH_S)]
  const env = { ...process.env, HOME: home, XDG_RUNTIME_DIR: home }
  const [code, said] = await new Promise<[unknown, string]>((done) =>
    execFile('/usr/bin/python3', args, { env, timeout: 150_000 }, (error, out) =>
      done([error?.code ?? 0, out]),
    ),
  )
  if (code === MISSING || code === 'ENOENT') {
    console.log("Left out: Safari's engine is not on this machine (python3-gi, gir1.2-webkit2-4.1, xvfb).")
    skip()
  }
  expect(Number(said)).toBeGreaterThan(0)
})
