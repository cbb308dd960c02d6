import { beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { showRows } from '../../core/controls'
import { part } from '../../core/markup'
import { setAbout, startAbout } from '../about/about'
import { setSettings, startSettings } from './settings'

const panel = () => part('#settingsPanel')
const shown = () => [panel(), part('#aboutPanel')].map((el) => el.matches('.show:not(.closing)'))
const open = async () => {
  part('#settingsBtn').click()
  await expect.poll(() => panel().getAnimations().length).toBe(0)
}

beforeEach(() => {
  localStorage.clear()
  startSettings()
  startAbout()
  showRows('autoResumeRow')
})

test('closing goes on from where the finger let go, ends without animations too, and gives the focus back', async () => {
  part('#settingsBtn').focus()
  await open()
  expect(panel().contains(document.activeElement)).toBe(true)
  panel().style.animation = 'none'
  setSettings(false, 120)
  expect(panel().style.getPropertyValue('--from-x')).toBe('120px')
  await expect.poll(() => panel().className).not.toContain('closing')
  expect(document.activeElement).toBe(part('#settingsBtn'))
  expect(getComputedStyle(panel()).visibility).toBe('hidden')
})

test('only groups with rows are there; a fold stays as the user left it', async () => {
  const groups = () =>
    [...document.querySelectorAll<HTMLElement>('.set-part')].filter((el) => el.offsetHeight).length
  const before = groups()
  showRows('nightRow', 'abRow')
  expect(groups()).toBe(before + 1) // the other group has a row already
  const row = part('#autoResumeRow')
  expect(row.offsetHeight).toBe(0)
  await open()
  await userEvent.click(part('[data-fold=prac] .set-head'))
  expect(row.offsetHeight).toBeGreaterThan(40)

  part('[data-fold=prac]').classList.add('folded')
  startSettings()
  expect(part('[data-fold=prac]').className).not.toContain('folded')
  expect(part('[data-fold=lib]').className).toContain('folded')
})

test('a tap in a row reaches its only switch, unless the row answers it', () => {
  const flips = { nightBtn: vi.fn(), skipBadBtn: vi.fn(), spectrumBtn: vi.fn() }
  for (const [id, flip] of Object.entries(flips)) part(`#${id}`).onclick = flip
  part('#waveRow').onclick = (e) => e.preventDefault()
  for (const row of ['nightRow', 'skipBadRow', 'waveRow']) part(`#${row} span`).click()
  part('#nightBtn').click()
  expect(Object.values(flips).map((flip) => flip.mock.calls.length)).toEqual([2, 1, 0])
})

test('lifting the finger after a scroll flips no switch; the next tap does', () => {
  const flip = vi.fn()
  const btn = part('#nightBtn')
  btn.onclick = flip
  const touch = (type: string, clientY: number) => {
    const touches =
      type === 'touchend' ? [] : [new Touch({ identifier: 1, target: btn, clientX: 9, clientY })]
    btn.dispatchEvent(new TouchEvent(type, { touches, bubbles: true }))
  }
  for (const [to, flips] of [
    [60, 0],
    [104, 1],
  ] as const) {
    touch('touchstart', 100)
    touch('touchmove', to)
    touch('touchend', to)
    btn.click()
    expect(flip).toHaveBeenCalledTimes(flips)
  }
})

test('back from the page about the program: the settings are as they were', async () => {
  document.querySelectorAll<HTMLElement>('.row').forEach((row) => {
    row.hidden = false
  })
  await open()
  part('.sheetScroll').scrollTop = 300
  part('#aboutBtn').click()
  expect(shown()).toEqual([true, true])
  part('#aboutBack').click()
  expect([shown(), part('.sheetScroll').scrollTop]).toEqual([[true, false], 300])
  setAbout(true)
  part('#aboutClose').click()
  expect(shown()).toEqual([false, false])
})
