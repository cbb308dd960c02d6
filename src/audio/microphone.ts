export const micStream: MediaStream | null = null
export const _micNode: AudioWorkletNode | null = null
export const _micProc: ScriptProcessorNode | null = null
/** Blocks of sound received since the last start. */
export const _micCbCount = 0
/** The last 15.5 s as 16-bit samples, oldest block first. */
export const _micRingChunks: Int16Array[] = []
export const _micRingSamples = 0
export const _micRingSR = 44100

export async function startMicModeAsync(_quiet: boolean): Promise<MediaStream> {
  throw new Error('not ready')
}
export function startMicMode() {}
export function stopAudio() {}
/** Opens the microphone anew, at most every 10 s. */
export function _micRefreshSoft() {}
