import { beforeEach, expect, test } from 'vitest'
import { _accLoggedIn, _accName, _accSetName, _accSetToken, _withAuth, startAccount } from './account'
import { chosenApi } from './api_base'

beforeEach(() => {
  localStorage.clear()
  Object.assign(chosenApi, { now: '', before: '' })
})
const identity = () => Object.fromEntries(new Headers(_withAuth().headers))

test('a link with another server neither takes the login nor ends it', () => {
  _accSetToken('secret')
  _accSetName('小明')
  expect(identity()).toEqual({ authorization: 'Bearer secret', 'x-zv-account': encodeURIComponent('小明') })

  chosenApi.now = 'https://elsewhere'
  expect([_accLoggedIn(), _accName(), identity()]).toEqual([false, '', {}])
  _accSetToken('')
  _accSetName('')

  chosenApi.now = ''
  expect([_accLoggedIn(), _accName()]).toEqual([true, '小明'])
})

test('a login from before that rule stays with the server that it was made with', () => {
  localStorage.setItem('zv_token', 'old')
  Object.assign(chosenApi, { now: 'https://elsewhere', before: 'https://mine' })
  startAccount()
  expect(_accLoggedIn()).toBe(false)
  chosenApi.now = 'https://mine'
  expect(_accLoggedIn()).toBe(true)
})
