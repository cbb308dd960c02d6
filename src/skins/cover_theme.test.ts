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

test('only the latest cover counts, and none once it is switched off', async () => {
  window.__zvCoverThemeNotify?.(cover('#00f'))
  window.__zvCoverThemeNotify?.(cover('#0f0'))
  await expect.poll(accent).toBe('#39ef39')
  window.__zvCoverThemeNotify?.(cover('#f00'))
  setCoverTheme(false)
  await new Promise((done) => window.__zvCoverTheme.extract(cover('#f00'), done))
  expect([accent(), localStorage.getItem('zv_cover_theme')]).toEqual(['', '0'])
})
