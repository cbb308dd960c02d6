import { afterEach, beforeEach, expect, test } from 'vitest'
import { API_BASE, askedApi, chosenApi, foreignApi, startApiBase } from './api_base'

const start = (link: string) => {
  history.replaceState(null, '', `?api=${encodeURIComponent(link)}`)
  startApiBase()
  return { API_BASE, askedApi, foreignApi, stored: localStorage.getItem('zv_api') }
}
const { href } = location
beforeEach(() => localStorage.clear())
afterEach(() => {
  history.replaceState(null, '', href)
  Object.assign(chosenApi, { now: '', before: '' })
})

const { origin, host } = location
test.each(['https://elsewhere.example', '//elsewhere.example', `${origin}@elsewhere.example`])(
  'a link to %s is asked about, and neither used nor stored before',
  (link) => {
    expect(start(link)).toEqual({ API_BASE: origin, askedApi: link, foreignApi: '', stored: null })
  },
)

test("the page's own server needs no question, and what was stored earlier is named", () => {
  expect(start(origin)).toEqual({ API_BASE: origin, askedApi: '', foreignApi: '', stored: origin })
  localStorage.setItem('zv_api', 'https://elsewhere.example')
  const taken = { API_BASE: 'https://elsewhere.example', foreignApi: 'elsewhere.example' }
  expect(start('https://elsewhere.example')).toMatchObject({ ...taken, askedApi: '' })
  expect(start('')).toMatchObject(taken)
  expect(start(`http://${host}`).foreignApi).toBe('')
})
