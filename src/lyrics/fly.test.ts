import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { startElement } from '../audio/element'
import { setSource } from '../audio/features'
import { hooks } from '../core/hooks'
import { H, startLayout, W } from '../core/layout/layout'
import { setLeftAt } from '../playback/going_on/interrupted'
import { setItems } from '../songs/list'
import { setLyricSec } from './clock'
import { drawLyricsFly, startFly } from './fly'
import { getLyricSprite, startGlyphs } from './glyphs'
import { setLyrics } from './lyric_state'

const song = { name: 'song', size: 1 }

beforeEach(() => {
  startElement()
  startLayout()
  startGlyphs()
  startFly()
  setItems([song], 0)
  setSource('player')
})

/** The words drawn at a second of the lyric, the farthest first: how tall their letters are, where they stand. */
function drawnAt(sec: number, lines: [number, string][]) {
  setLyrics({ lines: lines.map(([time, text]) => ({ time, text })) })
  setLeftAt(song, sec)
  setLyricSec(sec)
  const ctx = document.createElement('canvas').getContext('2d') as CanvasRenderingContext2D
  for (let i = 0; i < 12 * lines.length; i++) drawLyricsFly(ctx) // each frame makes a part of an image
  const drawn: { text: string; fs: number; py: number; width: number; opa: number }[] = []
  const drawImage = (image: CanvasImageSource, _x: number, y: number, width: number, height: number) => {
    for (const [, text] of lines)
      for (const bright of [true, false]) {
        const spr = text ? getLyricSprite(text, bright) : null
        if (spr?.cv !== image) continue
        const sc = width / spr.w
        expect(height / spr.h).toBeCloseTo(sc)
        drawn.push({ text, fs: sc * spr.glyph, py: y + spr.baseline * sc, width, opa: ctx.globalAlpha })
      }
  }
  ctx.drawImage = drawImage as typeof ctx.drawImage
  drawLyricsFly(ctx)
  return drawn
}

test('the line that is sung stands large near the lower edge, the next ones behind it', () => {
  const lines: [number, string][] = [
    [10, '一'],
    [13, ''],
    [15, '二'],
    [19, '三'],
  ]
  const [far, near] = drawnAt(10, lines)
  expect([far?.text, near?.text]).toEqual(['二', '一'])
  expect(near?.py).toBeCloseTo(0.88 * H)
  expect(near?.fs).toBeCloseTo(0.08 * H)
  expect(far?.fs).toBeLessThan(0.04 * H)
  expect(drawnAt(3.4, lines)).toEqual([])
  expect(drawnAt(40, lines)).toEqual([])
})

test('the line that is sung stands above the controls that cover the lower edge', () => {
  hooks.coveredFoot = () => ({ left: 0, right: W, top: H - 100 })
  onTestFinished(() => {
    delete hooks.coveredFoot
  })
  vi.spyOn(performance, 'now').mockReturnValue(1e9)
  expect(drawnAt(10, [[10, '一']])[0]?.py).toBeCloseTo(0.88 * (H - 100))
})

test.each([0, 0.4])('long lines are shrunk to what is free of the picture: %s is covered', (share) => {
  hooks.coveredSide = () => share * W
  onTestFinished(() => {
    delete hooks.coveredSide
  })
  vi.spyOn(performance, 'now').mockReturnValue(1e9 * (1 + share))
  const [drawn] = drawnAt(20, [[20, '长'.repeat(15)]])
  expect(drawn?.width).toBeCloseTo(0.88 * (1 - share) * W)
})

test.each([
  [0, 0],
  [0.9, 1],
])(
  'a line that was sung fades beneath controls that begin at %s of the width, not beside them',
  (from, opa) => {
    hooks.coveredFoot = () => ({ left: from * W, right: W, top: H - 100 })
    onTestFinished(() => {
      delete hooks.coveredFoot
    })
    vi.spyOn(performance, 'now').mockReturnValue(1e9 * (3 + from))
    const drawn = drawnAt(16.4, [
      [10, '一'],
      [13, '二'],
      [17, '三'],
    ])
    const seen = (words: string) => drawn.find(({ text }) => text === words)?.opa ?? 0
    expect(seen('一')).toBeCloseTo(opa, 1)
    expect(seen('二')).toBe(1)
  },
)

test('tall and quick lines wait one behind the other: the next one is always seen, and none jumps', () => {
  const two = (i: number) => `${'歌'.repeat(9)}${i}\n${'词'.repeat(9)}${i}`
  const lines = Array.from({ length: 20 }, (_, i): [number, string] => [i < 8 ? 2 * i : 14 + 0.4 * i, two(i)])
  const before = new Map<string, number>()
  const gone = new Set<string>()
  for (let sec = 11; sec < 18; sec += 0.1) {
    const drawn = drawnAt(sec, lines).reverse()
    const sung = lines.filter(([time]) => time <= sec).length - 1
    const names = drawn.map(({ text }) => text)
    const at = names.indexOf(lines[sung]?.[1] ?? '')
    expect(at, `at ${sec}`).toBeGreaterThan(-1)
    if (lines[sung + 1]) expect(names[at + 1], `at ${sec}`).toBe(lines[sung + 1]?.[1])
    for (const text of before.keys()) if (!names.includes(text)) gone.add(text)
    for (const { text, py } of drawn) {
      expect(gone.has(text), `${text} comes back at ${sec}`).toBe(false)
      expect(Math.abs(py - (before.get(text) ?? py)), `${text} at ${sec}`).toBeLessThan(0.2 * H)
      before.set(text, py)
    }
  }
})

test('what is too wide for a row breaks into even rows, never inside a word', () => {
  const { cv, lines, w } = getLyricSprite(
    'the quick brown fox jumps over the lazy dog again and again',
    false,
  )
  expect([lines, cv.width]).toEqual([3, w])
  expect(getLyricSprite('长'.repeat(45), false).lines).toBe(4)
  expect(getLyricSprite('o'.repeat(80), false).lines).toBeGreaterThan(2)
  expect(getLyricSprite('原文\n译文', false).lines).toBe(2)
  const short = getLyricSprite('短', false)
  expect(short.w).toBeLessThan(2 * short.glyph)
})

test('lines that were drawn before a graphics driver starts anew are drawn again', () => {
  const { cv } = getLyricSprite('短', false)
  expect(getLyricSprite('短', false).cv).toBe(cv)
  cv.dispatchEvent(new Event('contextrestored'))
  expect(getLyricSprite('短', false).cv).not.toBe(cv)
})

test('a line stays readable for as long as it is sung, and its way has no jumps', () => {
  const lines: [number, string][] = [
    [10, '一'],
    [17, 'the quick brown fox jumps over the lazy dog again'],
    [24, '三'],
  ]
  let before = 0
  for (let sec = 10; sec < 24; sec += 0.1) {
    const sung = drawnAt(sec, lines).find(({ text }) => text === lines[sec < 17 ? 0 : 1]?.[1])
    const foot = (sung?.py ?? H) + 0.52 * (sung?.fs ?? 0)
    if (sec < 16.4 || (sec > 17 && sec < 23.4)) expect(foot, `at ${sec}`).toBeLessThan(H)
    if (sec < 17) expect(Math.abs(foot - (before || foot))).toBeLessThan(0.01 * H)
    before = foot
  }
  const long = '长'.repeat(40)
  expect(
    drawnAt(35, [
      [10, long],
      [60, '三'],
    ]),
  ).toMatchObject([{ text: long }])
})
