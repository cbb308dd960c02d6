import type { LyricLine } from './lyric_state'

const STAMP = /\[(\d+):(\d+(?:\.\d+)?)\]/g

/** Timed lines out of LRC text, in the order of their times. A line may carry several stamps, anywhere in it; lines
 *  without one, tags included, are dropped. */
export function parseLRC(text?: string | null): LyricLine[] {
  const lines: LyricLine[] = []
  for (const line of (text ?? '').split('\n')) {
    const words = line.replace(STAMP, '').trim()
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
