import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { bytesOf } from './index_first'

const box = (kind: string, ...parts: (Buffer | string)[]) => {
  const inside = Buffer.concat(parts.map((part) => Buffer.from(part)))
  const head = Buffer.alloc(8)
  head.writeUInt32BE(8 + inside.length)
  head.write(kind, 4)
  return Buffer.concat([head, inside])
}
const number = (value: number) => {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32BE(value)
  return bytes
}
const sound = (text: string) => box('mdat', text)
const start = box('ftyp', 'M4A ')
/** An index whose only entry is this place. */
const index = (place: number) => {
  const table = box('stbl', box('stco', number(0), number(1), number(place)))
  return box('moov', box('mvhd', 'x'), box('trak', box('mdia', box('minf', table))))
}

test.each([
  ['behind the sound', [start, sound('abc'), index(start.length + 8), sound('more')]],
  ['in front of it', [start, index(start.length + index(0).length + 8), sound('abc')]],
  ['missing', [start, sound('abc')]],
])('a decoder gets the index first, and finds the sound by it: %s', async (_, parts) => {
  const dir = mkdtempSync(join(tmpdir(), 'qiravo-index-'))
  onTestFinished(() => rmSync(dir, { recursive: true }))
  const file = join(dir, 'a.m4a')
  writeFileSync(file, Buffer.concat(parts))
  const bytes: Uint8Array[] = []
  for await (const part of bytesOf(file)) bytes.push(part)
  expect(bytes[0]?.slice().buffer).not.toBe(bytes[0]?.buffer)
  const all = Buffer.concat(bytes)
  expect(all.length).toBe(Buffer.concat(parts).length)
  const table = all.indexOf('stco')
  if (table < 0) return expect(all).toEqual(Buffer.concat(parts))
  expect(table).toBeLessThan(all.indexOf('mdat'))
  const place = all.readUInt32BE(table + 12)
  expect(all.toString('latin1', place, place + 3)).toBe('abc')
})
