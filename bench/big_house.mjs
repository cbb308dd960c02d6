// The server with 20,000 songs in 2,000 folders: after a restart, while it looks at them, and when songs arrive.
import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { serve } from '../tools/serve.mjs'

const FOLDERS = 2000
const SONGS = 10 // a folder
const UPLOADS = 50

/** Small files, and lyrics beside every other song. */
function fill(music, folders) {
  for (let a = 0; a < folders; a++) {
    // With 2000 folders, 400 singers get five albums each. The song added before the restart goes
    // to 歌手 399, a folder that exists only if there are at least 400 of them here.
    const dir = join(music, `歌手 ${a % 400}`, `专辑 ${a}`)
    mkdirSync(dir, { recursive: true })
    for (let i = 0; i < SONGS; i++) {
      const song = join(dir, `${i + 1} 歌曲 ${a * SONGS + i}`)
      writeFileSync(`${song}.mp3`, Buffer.alloc(3000 + a + i, 1))
      if (i % 2)
        writeFileSync(`${song}.lrc`, `[ti:歌曲 ${a * SONGS + i}]\n${`[00:01.00]词 ${a} ${i}\n`.repeat(40)}`)
    }
  }
}

async function start(tools, dir) {
  const { server, address } = serve(tools.server, dir)
  const base = (await address).replace(/\/$/, '')
  return {
    base,
    // A reply without items counts as an empty list, so until() asks again instead of failing on
    // its length.
    list: async () => (await (await fetch(`${base}/api/online/list`)).json()).items ?? [],
    async end() {
      // SIGKILL leaves the server no time to tidy up. Waiting for the exit keeps the next one from
      // starting on the same folder while this one still runs.
      server.kill('SIGKILL')
      await once(server, 'exit')
    },
    /** Only Linux tells what a process has used. */
    used() {
      // The process name stands in brackets and may hold spaces, so counting starts behind it.
      // There, 11 and 12 are user and system time in ticks, taken as 10 ms each: 30 + 12 ticks
      // make 420 ms.
      const [, rest] = readFileSync(`/proc/${server.pid}/stat`, 'utf8').split(') ')
      const [user, system] = rest.split(' ').slice(11, 13).map(Number)
      return (user + system) * 10
    },
    most: () => Number(/VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${server.pid}/status`, 'utf8'))[1]) / 1024,
  }
}

async function until(right) {
  const end = performance.now() + 180_000
  while (!(await right())) {
    if (performance.now() > end) throw new Error('the list did not come within 3 minutes')
    await pause(100)
  }
}

const pause = (ms) => new Promise((resolve) => setTimeout(resolve, ms))

/** Processor time of one upload, ms: the least of a few runs, since others use the machine too. */
async function upload({ base, used }) {
  const runs = []
  for (let run = 0; run < 5; run++) {
    await pause(1000) // until what was set off before has ended
    // 50 uploads share one reading, which brings the clock's step of 10 ms down to 0.2 ms an
    // upload.
    const before = used()
    for (let i = 0; i < UPLOADS; i++) {
      const name = `新歌 ${run} ${i}.mp3`
      const reply = await fetch(`${base}/api/online/upload?name=${encodeURIComponent(name)}`, {
        method: 'POST',
        body: Buffer.alloc(100_000, i),
      })
      if (!reply.ok) throw new Error(`The upload got ${reply.status}.`)
    }
    await pause(300)
    runs.push((used() - before) / UPLOADS)
  }
  return Math.min(...runs)
}

export default async function bigHouse(tools) {
  const [small, big] = ['small', 'big'].map((name) => join(tools.music, '..', name))
  const all = FOLDERS * SONGS
  for (const [dir, folders] of [
    [small, 2],
    [big, FOLDERS],
  ]) {
    mkdirSync(join(dir, 'music'), { recursive: true })
    fill(join(dir, 'music'), folders)
  }
  let server = await start(tools, big)
  try {
    // The clock starts when the address is known, so the server's own start isn't part of this
    // time.
    const first = performance.now()
    await until(async () => (await server.list()).length === all)
    const scan = performance.now() - first
    await server.end()

    // Seen when the look has come to its end.
    writeFileSync(join(big, 'music', '歌手 399', '新.mp3'), 'song')
    const restart = performance.now()
    server = await start(tools, big)
    const ready = performance.now()
    const items = await server.list()
    const list = performance.now() - ready
    // A restarted server has to give the whole list with its first answer; one song more is fine,
    // as the new one may be in it already.
    if (items.length < all) throw new Error(`The first list had ${items.length} songs.`)

    const times = []
    let isLooking = true
    // Runs beside the requests below. The flag is cleared on success and on a timeout alike, so
    // the loop ends either way.
    const seen = until(async () => (await server.list()).length > all).finally(() => {
      isLooking = false
    })
    seen.catch(() => {}) // it is awaited below
    while (isLooking) {
      const { id } = items[Math.floor(Math.random() * all)]
      const asked = performance.now()
      // This asks for 2001 bytes, which even the smallest generated song, with its 3000, can fill.
      const headers = { range: 'bytes=0-2000' }
      await (await fetch(`${server.base}/api/online/file?id=${id}`, { headers })).arrayBuffer()
      times.push(performance.now() - asked)
      await pause(2)
    }
    await seen

    const rows = [
      [`the first look at ${all} songs`, scan, 'ms'],
      ['from a restart to the address', ready - restart, 'ms'],
      ['from there to the first list', list, 'ms', '500'],
      [`a range request while it looks, 95 % of ${times.length}`, tools.quantile(times, 0.95), 'ms', '50'],
    ]
    if (!existsSync('/proc/self/stat')) return rows
    const busy = await upload(server)
    // Read before the server ends, since /proc drops the process then. The peak covers the
    // restart, the range requests and the uploads, but not the first look, which another process
    // did.
    const most = server.most()
    await server.end()
    server = await start(tools, small)
    await until(async () => (await server.list()).length === 2 * SONGS)
    const quiet = await upload(server)
    // The limit comes from the same machine: if an upload costs 1.5 ms with 20 songs, it may cost
    // 3.0 ms with 20,000.
    return [
      ...rows,
      ['processor time of an upload', busy, 'ms', `${(2 * quiet).toFixed(1)}, twice that with 20 songs`],
      ['the most memory it had', most, 'MB', '250'],
    ]
  } finally {
    await server.end()
  }
}
