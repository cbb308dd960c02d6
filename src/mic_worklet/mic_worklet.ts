// Runs on the audio thread, where it must never wait: it hands each block to the page and forgets it.
import { toPcm } from '../audio/pcm'

declare class AudioWorkletProcessor {
  readonly port: MessagePort
}
declare function registerProcessor(name: string, processor: typeof AudioWorkletProcessor): void

class MicRecorderProcessor extends AudioWorkletProcessor {
  process([input]: Float32Array[][]) {
    const channel = input?.[0]
    if (channel) {
      const { buffer } = toPcm(channel)
      this.port.postMessage(buffer, [buffer])
    }
    return true
  }
}
registerProcessor('mic-recorder', MicRecorderProcessor)
