import type { OutgoingHttpHeaders, ServerResponse } from 'node:http'
import type { Socket } from 'node:net'
import { clientAddress } from './address'
import { heaviest } from './busiest'

/** All answers that are on their way take no more memory than this. */
const MOST_HELD = 128 << 20
/** Smaller ones cost no more than their connection. */
const SMALL = 16 << 10
/** Requests that wait on one connection. Browsers send none before the last answer is there. */
const MOST_IN_LINE = 100

/** What is in memory for an answer: all of it, or the piece of a file that comes next. */
type Body = { length: number }
interface Answer {
  from: string
  body: Body
  res: ServerResponse
}
const answers = new Set<Answer>()
/** How many answers have the same bytes, which are there once. */
const shared = new Map<Body, number>()
let held = 0

function drop(answer: Answer) {
  if (!answers.delete(answer)) return
  const { body } = answer
  const others = (shared.get(body) ?? 1) - 1
  if (others) return void shared.set(body, others)
  shared.delete(body)
  held -= body.length
}

/** Sends a whole body. */
export function sendBytes(res: ServerResponse, status: number, headers: OutgoingHttpHeaders, body: Buffer) {
  res.writeHead(status, { 'content-length': body.length, ...headers }).end(body)
  if (body.length >= SMALL && res.req.method !== 'HEAD') hold(res, body)
}

/** That stays in memory until the client has fetched it, and some never do: when these are too many, the address that
 *  keeps most is cut off. */
export function hold(res: ServerResponse, body: Body) {
  const answer = { from: clientAddress(res.req), body, res }
  answers.add(answer)
  res.once('close', () => drop(answer))
  if (!shared.has(body)) held += body.length
  shared.set(body, (shared.get(body) ?? 0) + 1)
  while (held > MOST_HELD) {
    const largest = heaviest(
      answers,
      ({ from }) => from,
      ({ body }) => body.length / (shared.get(body) ?? 1),
    )
    drop(largest)
    largest.res.destroy()
  }
}

const waiting = new WeakMap<Socket, number>()

/** For a request that came before the answers ahead of it had gone out. Should the connection close first, it never
 *  comes to its turn. */
export function itsTurn(res: ServerResponse) {
  const { socket } = res.req
  const count = (waiting.get(socket) ?? 0) + 1
  waiting.set(socket, count)
  if (count > MOST_IN_LINE) socket.destroy()
  return new Promise<void>((go) => {
    res.once('socket', () => {
      waiting.set(socket, (waiting.get(socket) ?? 1) - 1)
      go()
    })
  })
}
