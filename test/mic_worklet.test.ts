import { chromium } from 'playwright'
import { expect, inject, test } from 'vitest'
import { launchOptions } from '../tools/chromium.mjs'

test('the recorder of the microphone hands its sound to the page', async () => {
  const browser = await chromium.launch(launchOptions)
  try {
    const page = await browser.newPage()
    await page.goto(inject('localhost'))
    const block = await page.evaluate(async () => {
      const ctx = new AudioContext()
      await ctx.audioWorklet.addModule('mic_worklet.js?v=528')
      const recorder = new AudioWorkletNode(ctx, 'mic-recorder')
      const tone = new ConstantSourceNode(ctx, { offset: -1 })
      tone.connect(recorder).connect(ctx.destination)
      tone.start()
      return new Promise<number[]>((resolve) => {
        recorder.port.onmessage = ({ data }) => {
          const samples = [...new Int16Array(data)]
          if (samples[0]) resolve(samples)
        }
      })
    })
    expect(block).toEqual(Array(128).fill(-32768))
  } finally {
    await browser.close()
  }
})
