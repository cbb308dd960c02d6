import { expect, onTestFinished, test, vi } from 'vitest'
import { pageHidden, pageShown } from './page_life'
import { beginTrial, endTrial, startTrials, trialStep } from './trial'

const noted = () => localStorage.getItem('zv_trials') ?? '{}'

test('what comes while nobody looks is on trial from its first picture on', () => {
  startTrials()
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  onTestFinished(() => hidden.mockRestore())
  pageHidden()
  beginTrial('skin')
  expect(noted()).toBe('{}') // browsers end hidden pages without a word
  hidden.mockReturnValue(false)
  pageShown()
  expect(noted()).toBe('{"skin":"skin"}')
  trialStep('skin', 2000)
  endTrial('skin')
  expect(noted()).toBe('{"skin":"skin"}')
  for (let i = 0; i < 30; i++) trialStep('skin', 1)
  expect(noted()).toBe('{}')
})

test('formulas may count: a preset stays on trial for a while, also when the page is left meanwhile', () => {
  beginTrial('milk', 'x')
  trialStep('milk', 2000, false) // loading took long, on a busy machine
  for (let i = 0; i < 40; i++) trialStep('milk', 1)
  expect(noted()).toBe('{"milk":"x"}')
  pageHidden()
  expect(noted()).toBe('{}')
  pageShown()
  expect(noted()).toBe('{"milk":"x"}')
  endTrial('milk')
  expect(noted()).toBe('{}')
})
