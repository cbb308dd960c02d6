/** The player switched the wave on for the song that it starts; checked again when the song sounds. */
export let _autoSpecPending = false
export function setAutoSpecPending(pending: boolean) {
  _autoSpecPending = pending
}

declare module '../core/hooks' {
  interface Hooks {
    /** The MilkDrop visual runs. It and the wave exclude each other. */
    milkActive(): boolean
    milkOff(): void
  }
}

export function _plToggleSpectrum() {}
export function _plSpectrumOn() {}
/** `quiet` when another visual takes over: not the user's choice, and without a message. */
export function _plSpectrumOff(_quiet = false) {}
export function _plSpectrumForceOffIfLocked() {}
export function _plSpectrumReset() {}
export async function _plToggleSpecSrc() {}
export function _renderSpectrumBtn() {}
export function _renderSpecSrcBtn() {}
export function startSpectrumSwitch() {}
