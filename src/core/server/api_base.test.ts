import { afterEach, beforeEach, expect, test } from 'vitest'
import { API_BASE, askedApi, chosenApi, startApiBase } from './api_base'

const start = (link: string) => {
  history.replaceState(null, '', `?api=${encodeURIComponent(link)}`)
  startApiBase()
  return { API_BASE, askedApi, chosenApi, stored: localStorage.getItem('zv_api') }
}
const { href } = location
beforeEach(() => localStorage.clear())
afterEach(() => {
  history.replaceState(null, '', href)
  localStorage.clear()
  startApiBase()
})

const { origin, host } = location
const own = { API_BASE: origin, askedApi: '', chosenApi: '', stored: null }

test('a link to another server is asked about, and neither used nor stored before', () => {
  expect(start('https://Elsewhere.example/')).toEqual({ ...own, askedApi: 'https://elsewhere.example' })
})

test.each([
  `${origin}/api/share-doc/1?x=`,
  `${origin}/api/share-doc/1`,
  `${origin}/below`,
  'https://elsewhere.example/?x=',
  'https://elsewhere.example/api/online/file',
  `${origin}@elsewhere.example`,
  '//elsewhere.example',
  'x',
])('%s is no server, nor does it stay from an earlier visit', (address) => {
  expect(start(address)).toEqual(own)
  localStorage.setItem('zv_api', address)
  expect(start(address)).toEqual(own)
  localStorage.setItem('zv_api', address)
  expect(start('')).toEqual(own)
})

test('a server that was chosen stays, until a link leads back to the own one', () => {
  const there = 'https://elsewhere.example'
  localStorage.setItem('zv_api', there)
  const chosen = { API_BASE: there, askedApi: '', chosenApi: there, stored: there }
  for (const link of [there, '', 'x']) expect(start(link)).toEqual(chosen)
  expect(start('https://stranger')).toEqual({ ...chosen, askedApi: 'https://stranger' })
  expect(start(`http://${host}`)).toEqual(own)
})
