import { randomUUID } from 'node:crypto'
import { clientAddress } from './address'
import { sendBytes } from './answers'
import { heaviest } from './busiest'
import { Refusal, type Routes, readJson, textOf } from './http'

/** Long enough to start the download, also a second time. */
const LIFE = 600_000
const MOST = 16
/** Characters of a document: a making guide may carry a large scene. */
const LIMIT = 4 << 20

const PATH = '/api/share-doc'

/** Browsers on phones save a text to a file only when a server sends it. These texts stay in memory for a while. */
export function shareRoutes(): Routes {
  const texts = new Map<string, { from: string; body: Buffer; name: string; until: number }>()

  return {
    [`POST ${PATH}`]: async (call) => {
      const body = await readJson<{ text: string; fname: string }>(call, LIMIT)
      const text = textOf(body.text)
      if (!text) throw new Refusal(400, '没有内容')
      const now = performance.now()
      for (const [id, { until }] of texts) if (until <= now) texts.delete(id)
      const id = randomUUID()
      const name = textOf(body.fname).trim().slice(0, 120) || 'QiravoDJ制作文档.txt'
      texts.set(id, { from: clientAddress(call.req), body: Buffer.from(text), name, until: now + LIFE })
      if (texts.size > MOST) texts.delete(heaviest(texts, ([, { from }]) => from)[0])
      return { ok: true, url: `${PATH}/${id}` }
    },
    [`GET ${PATH}/*`]: ({ path, res }) => {
      const found = texts.get(path.slice(PATH.length + 1))
      if (!found || found.until <= performance.now()) throw new Refusal(404, '下载已过期，请重新生成')
      // Half a character, which a cut name may end in, cannot be encoded. Quotes and brackets would end the name early.
      const name = encodeURIComponent(Buffer.from(found.name).toString()).replace(
        /['()*]/g,
        (c) => `%${c.charCodeAt(0).toString(16)}`,
      )
      const headers = {
        'content-type': 'text/plain; charset=utf-8',
        'content-disposition': `attachment; filename*=UTF-8''${name}`,
        'cache-control': 'no-store',
      }
      sendBytes(res, 200, headers, found.body)
    },
  }
}
