import type { LyricLine } from './lyric_state'

const STAMP = /\[(\d+):(\d+(?:\.\d+)?)\]/g
/** Karaoke files time each word, sometimes within it. */
const WORD_STAMP = /( ?)<\d+:\d+(?:\.\d+)?>( ?)/g
/** [ti:…], [by:…]: about the file. */
const TAG = /^\[[a-z#]+:.*\]$/i

/** What is sung in a line of the text; undefined where that is a tag. */
function wordsOf(line: string) {
  const words = line
    .replace(STAMP, '')
    .replace(WORD_STAMP, (_, before, after) => before || after)
    .trim()
  return TAG.test(words) ? undefined : words
}

/** The lines of a lyric without times. */
export const plainLines = (text: string) => text.split('\n').flatMap((line) => wordsOf(line) || [])

/** Timed lines out of LRC text, in the order of their times. A line may carry several stamps, anywhere in it; lines
 *  without one, tags included, are dropped. */
export function parseLRC(text?: string | null): LyricLine[] {
  const lines: LyricLine[] = []
  for (const line of (text ?? '').split('\n')) {
    const words = wordsOf(line)
    if (words === undefined) continue
    for (const [, minutes, seconds] of line.matchAll(STAMP))
      lines.push({ time: Number(minutes) * 60 + Number(seconds), text: words })
  }
  return lines.sort((a, b) => a.time - b.time)
}

/** LRC text that reads back into the same lines. */
export const lrcText = (lines: readonly LyricLine[]) =>
  lines
    .map(({ time, text }) => `[${pad(Math.floor(time / 60))}:${pad((time % 60).toFixed(3), 6)}]${text}`)
    .join('\n')

const pad = (value: unknown, length = 2) => String(value).padStart(length, '0')
