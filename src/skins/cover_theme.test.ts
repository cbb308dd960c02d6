import { beforeEach, expect, test } from 'vitest'
import { setCoverTheme, startCoverTheme } from './cover_theme'

const cover = (...colours: string[]) => {
  const canvas = Object.assign(document.createElement('canvas'), { width: 60, height: 60 })
  const pen = canvas.getContext('2d') as CanvasRenderingContext2D
  for (const [i, colour] of colours.entries()) {
    pen.fillStyle = colour
    pen.fillRect(0, (i * 60) / colours.length, 60, 60)
  }
  return canvas.toDataURL()
}
const accent = () => document.documentElement.style.getPropertyValue('--accent')

beforeEach(() => {
  localStorage.clear()
  startCoverTheme()
  window.__zvCoverTheme.reset()
})

test('the accent takes the hue of the most vivid colour, and is always readable', async () => {
  window.__zvCoverThemeNotify?.(cover('#888', '#888', '#ff0000'))
  await expect.poll(accent).toBe('#ef3939')
  window.__zvCoverThemeNotify?.(cover('#222', '#ccc'))
  await expect.poll(accent).toBe('')
  window.__zvCoverThemeNotify?.(cover('#f00'))
  await expect.poll(accent).toBe('#ef3939')
  window.__zvCoverThemeNotify?.('') // a song without a cover
  expect(accent()).toBe('')
})

test('letters on the accent and in it have a contrast of 4.5 at the least, whatever the colour', () => {
  const { style } = document.documentElement
  const look = getComputedStyle(document.documentElement)
  const [dark, raised] = [look.getPropertyValue('--accent-on'), look.getPropertyValue('--raised')]
  const pen = document.createElement('canvas').getContext('2d') as CanvasRenderingContext2D
  const light = (colour: string) => {
    pen.fillStyle = colour // tells it as #rrggbb
    const [r = 0, g = 0, b = 0] = [1, 3, 5].map((i) => {
      const value = Number.parseInt(String(pen.fillStyle).slice(i, i + 2), 16) / 255
      return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4
    })
    return 0.2126 * r + 0.7152 * g + 0.0722 * b + 0.05
  }
  const poor: string[] = []
  for (let i = 0; i < 6 * 32; i++)
    for (const low of [30, 80, 120]) {
      // Once around the hues, in three strengths.
      const wave = (shift: number) => Math.abs(((i + shift) % 192) - 96) / 32 - 1
      const rgb = [0, 64, 128].map((shift) => low + (255 - low) * Math.min(1, Math.max(0, wave(shift))))
      const accent = window.__zvCoverTheme.applyRgb(rgb as [number, number, number])
      const on = light(style.getPropertyValue('--accent-on') || dark)
      const ink = light(style.getPropertyValue('--accent-ink'))
      const ground = light(accent)
      if (Math.max(on / ground, ground / on) < 4.5 || ink / light(raised) < 4.5) poor.push(accent)
    }
  expect(poor).toEqual([])
})

test('only the latest cover counts, and none once it is switched off', async () => {
  window.__zvCoverThemeNotify?.(cover('#00f'))
  window.__zvCoverThemeNotify?.(cover('#0f0'))
  await expect.poll(accent).toBe('#39ef39')
  window.__zvCoverThemeNotify?.(cover('#f00'))
  setCoverTheme(false)
  await new Promise((done) => window.__zvCoverTheme.extract(cover('#f00'), done))
  expect([accent(), localStorage.getItem('zv_cover_theme')]).toEqual(['', '0'])
})
