declare module '../core/hooks' {
  interface Hooks {
    /** Lyrics are on screen, so that it must stay lit. After a change, call `_wakeSync`. */
    lyricsShown(): boolean
  }
}
export function _wakeSync() {}
export function _wakeDrop() {}
export function startWakeLock() {}
