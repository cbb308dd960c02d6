import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { playerAudio, startElement } from '../audio/element'
import { _setVolume, _zvVolume, toggleMute } from '../audio/output'
import { _zvDialog, _zvDialogEl } from '../core/dialog/dialog'
import { hooks } from '../core/hooks'
import { addLayer, openLayers } from '../core/layers'
import { part } from '../core/markup'
import { advise, startStatus } from '../core/status/status'
import { setAbout, startAbout } from './about/about'
import { _gbStepBack, startBack } from './back'
import { _immEnter, _immHold, startImmersive } from './immersive'
import { startKeys } from './keys'
import { startPointerFocus } from './pointer_focus'
import { makePopUp } from './pop_up'
import { setSettings, startSettings } from './settings/settings'
import { _edgeBounce } from './sheet_scroll'
import { startTapOutside } from './tap_outside'

const immersive = () => document.body.classList.contains('zv-immersive')
const add = (id: string, className = 'show', html = '') => {
  const el = document.createElement('div')
  Object.assign(el, { id, className, innerHTML: html })
  document.body.append(el)
  return el
}

// What listens on the document is started once; the page is new for each test.
beforeAll(() => {
  startImmersive()
  startBack()
  startKeys()
  startTapOutside()
})
beforeEach(() => {
  document.body.className = ''
  startStatus()
  startSettings()
  startAbout()
  addLayer('lyricsAllPanel', {
    escape: () => part('#lyricsAllPanel').classList.remove('show'),
    outside: () => part('#lyricsAllPanel').classList.remove('show'),
  })
})
afterEach(() => vi.useRealTimers())

test('a back step closes one layer, the topmost', () => {
  expect(_gbStepBack()).toBe(false)
  setSettings(true)
  setAbout(true)
  _zvDialog('', '内容')
  const seen = [openLayers()]
  while (_gbStepBack()) seen.push(openLayers())
  expect(seen).toEqual([
    ['dialog', 'aboutPanel', 'settingsPanel'],
    ['aboutPanel', 'settingsPanel'],
    ['settingsPanel'],
    [],
  ])
})

test('Escape closes one layer, leaves the first one to a text field, and does not repeat', async () => {
  setSettings(true)
  part('#lyricsAllPanel').classList.add('show')
  part('#searchRow').hidden = false
  part('[data-fold=lrc]').classList.remove('folded')
  part('#subsSearch').focus()
  await userEvent.keyboard('{Escape}')
  expect(openLayers()).toEqual(['lyricsAllPanel', 'settingsPanel'])
  await userEvent.keyboard('{Escape>3/}')
  expect(openLayers()).toEqual(['settingsPanel'])
  setAbout(true)
  let broadcasts = 1
  hooks.endBroadcast = () => broadcasts-- > 0
  await userEvent.keyboard('{Escape}')
  expect([openLayers(), broadcasts]).toEqual([[], 1])
  await userEvent.keyboard('{Escape}')
  expect(broadcasts).toBe(0)
  hooks.endBroadcast = undefined
})

test('the login closes before the drawer beneath it, from its own field too', async () => {
  const login = add('accFloat', '', '<input>')
  addLayer('accFloat', {
    isOpen: () => login.isConnected && !login.hidden,
    escape: () => {
      login.hidden = true
    },
    escapesFields: true,
  })
  setSettings(true)
  part('input', login).focus()
  await userEvent.keyboard('{Escape}')
  expect(openLayers()).toEqual(['settingsPanel'])
})

test.for([
  ['the picture', () => part('#c'), []],
  ['a line of the lyric list', () => part('#lyricsAllList'), []],
  ['the settings', () => part('#setMain'), ['lyricsAllPanel', 'settingsPanel']],
  ['the login', () => add('accFloat', '', '<b></b>').firstChild, ['lyricsAllPanel', 'settingsPanel']],
  ['the crossfade card', () => add('xfadeHud'), ['lyricsAllPanel', 'settingsPanel']],
  [
    'a hidden file chooser',
    () => add('x', '', '<input type="file">').firstChild,
    ['lyricsAllPanel', 'settingsPanel'],
  ],
] as const)('a tap on %s', ([, find, left]) => {
  part('#lyricsAllPanel').classList.add('show')
  setSettings(true)
  const target = find() as HTMLElement
  // A control that redraws itself while it answers still counts as where it was.
  target.addEventListener('click', () => target.remove())
  target.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }))
  expect(openLayers()).toEqual(left)
})

/** `at`: when it happens, by the finger's own clock. */
function touch(type: string, target: Element, touches: Touch[], changedTouches = touches, at = 0) {
  const e = new TouchEvent(type, { touches, changedTouches, bubbles: true })
  Object.defineProperty(e, 'timeStamp', { value: at })
  target.dispatchEvent(e)
}
const drag = (target: Element, dx: number, dy: number, ms: number) => {
  const finger = (k: number) =>
    new Touch({ identifier: 1, target, clientX: 200 + dx * k, clientY: 300 + dy * k })
  touch('touchstart', target, [finger(0)])
  for (const k of [0.3, 0.6, 1]) touch('touchmove', target, [finger(k)])
  touch('touchend', target, [], [finger(1)], ms)
}

test.for([
  ['a long swipe', 70, 20, 200, false],
  ['a flick', 40, 0, 10, false],
  ['a short slow drag', 40, 0, 200, true],
  ['a mostly upright one', 70, 65, 200, true],
  ['the other way', -90, 0, 100, true],
] as const)('swiping back, %s', async ([, dx, dy, ms, stays]) => {
  setSettings(true)
  drag(part('#setMain'), dx, dy, ms)
  expect(openLayers().includes('settingsPanel')).toBe(stays)
  await expect.poll(() => part('#settingsPanel').style.transform).toBe('')
})

test('a tap on the dark closes a pop-up; text marked on its card up to there does not', () => {
  const page = part('#accFloat')
  const opener = part('#settingsBtn')
  opener.focus()
  makePopUp('accFloat', '#accFloatClose').open()
  expect(document.activeElement).toBe(part('#accFloatClose'))
  const press = (on: HTMLElement) => {
    on.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
    page.click()
    return page.checkVisibility()
  }
  expect([press(part('#accName')), press(page)]).toEqual([true, false])
  expect(document.activeElement).toBe(opener)
})

test('a second finger that joins a slow swipe leaves no panel half-way', async () => {
  setSettings(true)
  const target = part('#setMain')
  const finger = (identifier: number, clientX: number) => new Touch({ identifier, target, clientX })
  touch('touchstart', target, [finger(1, 100)])
  touch('touchmove', target, [finger(1, 150)])
  touch('touchstart', target, [finger(1, 150), finger(2, 300)])
  touch('touchend', target, [finger(1, 150)], [finger(2, 300)])
  expect(part('#settingsPanel').style.transform).toBe('translateX(50px)')
  touch('touchend', target, [], [finger(1, 150)], 200)
  await expect.poll(() => part('#settingsPanel').style.transform).toBe('')
  expect(openLayers()).toEqual(['settingsPanel'])
})

test('a swipe on the picture opens the settings; a slider keeps its drags', () => {
  const slider = add('x', '', '<input type="range">').firstChild as Element
  drag(slider, -120, 0, 0)
  expect(openLayers()).toEqual([])
  drag(part('#c'), -50, 10, 0)
  expect(openLayers()).toEqual(['settingsPanel'])
  part('#setMain').append(slider)
  drag(slider, 120, 0, 0)
  expect(openLayers()).toEqual(['settingsPanel'])
})

test('ten quiet seconds give the picture the screen, unless something is open', () => {
  vi.useFakeTimers()
  const quiet = (ms: number) => {
    part('#c').click()
    vi.advanceTimersByTime(ms)
    return immersive()
  }
  const afterMove = (movementX: number) => {
    part('#c').dispatchEvent(
      new PointerEvent('pointermove', { bubbles: true, pointerType: 'mouse', movementX }),
    )
    return immersive()
  }
  expect([quiet(9900), quiet(10_000)]).toEqual([false, true])
  expect([afterMove(0), afterMove(5)]).toEqual([true, false])
  _immEnter(true)
  expect(afterMove(5)).toBe(true) // the hand only lets go of the mouse
  vi.advanceTimersByTime(2000)
  expect(afterMove(5)).toBe(false)
  expect(quiet(0)).toBe(false)
  const finger = (type: string) => part('#c').dispatchEvent(new PointerEvent(type, { bubbles: true }))
  finger('pointerdown')
  vi.advanceTimersByTime(20_000)
  expect(immersive()).toBe(false) // whoever holds a button down is there
  finger('pointerup')
  vi.advanceTimersByTime(10_000)
  expect([immersive(), quiet(0)]).toEqual([true, false])
  const after = (what: () => void) => [quiet(10_000), what(), immersive()]
  const chosen = () => part('#localInput').dispatchEvent(new Event('cancel', { bubbles: true }))
  expect(after(chosen)).toEqual([true, true, false])
  expect(after(() => advise('🚫'))).toEqual([true, undefined, false])
  part('#settingsBtn').click()
  vi.advanceTimersByTime(20_000)
  expect(immersive()).toBe(false)
  _immEnter(true)
  expect([immersive(), openLayers()]).toEqual([true, []])
})

test('a tap on the hidden gear wakes and opens; the tap that entered does neither', () => {
  const gear = part('#settingsBtn').getBoundingClientRect()
  const tap = () =>
    part('#c').dispatchEvent(
      new MouseEvent('click', { bubbles: true, clientX: gear.left - 5, clientY: gear.top + 9 }),
    )
  const now = vi.spyOn(performance, 'now')
  const start = performance.now()
  _immEnter()
  _immHold(600)
  now.mockReturnValue(start + 400)
  tap()
  expect([immersive(), openLayers()]).toEqual([true, []])
  now.mockReturnValue(start + 2000)
  tap()
  expect([immersive(), openLayers()]).toEqual([false, ['settingsPanel']])
  now.mockRestore()
})

test('keys move the song and the volume, and leave a focused button alone', async () => {
  startElement()
  const el = playerAudio
  // A minute of silence.
  const wav = new Uint8Array(44 + 60 * 3000).fill(128)
  const head = new DataView(wav.buffer)
  for (const [at, text] of [
    [0, 'RIFF'],
    [8, 'WAVEfmt '],
    [36, 'data'],
  ] as const)
    wav.set(new TextEncoder().encode(text), at)
  for (const [at, value] of [
    [4, wav.length - 8],
    [16, 16],
    [20, 0x10001],
    [24, 3000],
    [28, 3000],
    [32, 0x80001],
    [40, wav.length - 44],
  ] as const)
    head.setUint32(at, value, true)
  el.src = URL.createObjectURL(new Blob([wav], { type: 'audio/wav' }))
  await expect.poll(() => el.duration).toBe(60)

  const steps = [
    ['{ArrowRight}', 5],
    ['{Shift>}{ArrowRight}{/Shift}', 20],
    ['{ArrowLeft}', 15],
    ['{Shift>}{ArrowLeft}{ArrowLeft}{/Shift}', 0],
    ['{Shift>}{ArrowRight}{ArrowRight}{ArrowRight}{ArrowRight}{ArrowRight}{/Shift}', 59.8],
  ] as const
  for (const [key, sec] of steps) {
    await userEvent.keyboard(key)
    await expect.poll(() => el.currentTime).toBeCloseTo(sec, 1)
  }
  _setVolume(0.97, false)
  const volumes = []
  for (const key of ['{ArrowUp}', 'm', 'M', '{ArrowDown}']) {
    await userEvent.keyboard(key)
    volumes.push(_zvVolume)
  }
  expect(volumes).toEqual([1, 0, 1, 0.95])
  part('#settingsBtn').focus()
  await userEvent.keyboard('{ArrowDown}')
  expect(_zvVolume).toBe(0.95)
  part('#settingsBtn').blur()
  _setVolume(0.2, true)
  toggleMute() // by the panel's button
  await userEvent.keyboard('m')
  expect(_zvVolume).toBe(0.2)
})

test('what was clicked does not keep the focus; by keyboard a panel gives it back', async () => {
  startPointerFocus()
  const gear = part('#settingsBtn')
  const focus = () => document.activeElement
  gear.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  gear.focus()
  gear.click()
  expect(focus()).toBe(part('#settingsPanel'))
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => part('#settingsPanel').className).not.toContain('closing')
  expect(focus()).toBe(document.body)

  const entry = add('x', '', '<div role="menu"><button>').querySelector('button')
  gear.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  entry?.focus()
  expect(focus()).toBe(entry)

  await userEvent.tab()
  gear.focus()
  await userEvent.keyboard('{Enter}')
  expect(focus()).toBe(part('#settingsPanel'))
  await userEvent.keyboard('{Escape}')
  await expect.poll(focus).toBe(gear)
})

test('a sheet can be pulled past its end and springs back', async () => {
  const body = add('x', '', '<div style="height: 900px"></div>')
  body.style.cssText = 'position: fixed; inset: 0 0 auto; height: 300px; overflow: auto'
  _edgeBounce(body)
  const wheel = (deltaY: number) => {
    const e = new WheelEvent('wheel', { deltaY, cancelable: true })
    body.dispatchEvent(e)
    return [e.defaultPrevented, body.style.transform]
  }
  expect(wheel(200)).toEqual([false, ''])
  body.scrollTop = 600
  expect([wheel(200), wheel(200), wheel(200)].map(([, pull]) => pull)).toEqual(
    [26, 52, 54].map((px) => `translateY(${-px}.0px)`.replace('.0', '')),
  )
  await expect.poll(() => body.style.transform).toBe('')
})

test('dialogs stay out of it', () => {
  _zvDialog('', '内容')
  setSettings(true)
  document.querySelector<HTMLElement>('[data-zvdlg] p')?.click()
  expect([!!_zvDialogEl, openLayers()]).toEqual([true, ['dialog', 'settingsPanel']])
})

test('after a back step, browsers put no old value into a slider: the program knows it better', () => {
  expect([...document.querySelectorAll('input[type=range]:not([autocomplete=off])')]).toEqual([])
})
