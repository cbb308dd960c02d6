import { expect, test } from 'vitest'
import { _plDedupItems, entryAt, type Marks, noteHeld } from './whereabouts'

const file = new File(['song'], 'a.mp3')

test.each([
  ['the user’s own folder', { dirFile: 'a.mp3' }],
  ['the private file store', { opfKey: 'stored|4' }],
  ['a download', { file }],
])('a song of a library stands in the list once, with its copy in %s', (_place, where) => {
  noteHeld('stored|4', { name: 'stored', size: 4 })
  const entry = (name: string, marks: Marks) => entryAt({ name, size: 4, oid: 'r1', lib: 'home' }, marks)
  const copy = entry('stored', where)
  // Older records have the song under another name.
  const others = [entry('elsewhere', { opfKey: 'elsewhere|4' }), entry('begun', { file, partial: true })]
  expect(_plDedupItems([...others, copy])).toEqual([copy])
  expect(_plDedupItems([copy, ...others])).toEqual([copy])
  noteHeld('stored|4', null)
})
