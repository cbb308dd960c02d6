import { hooks } from '../hooks'
import { API_BASE } from '../server/api_base'
import { _runtimeDiag } from './runtime'

const CLIENT_BUILD = '2026-10-16'

interface PlayerFacts {
  index: number
  paused: boolean
  currentTime: number
  readyState: number
  src: string
}

declare module '../hooks' {
  interface Hooks {
    reportPlayer(): PlayerFacts | null
    reportSound(): { specSource: string; audioContext: string; realtimeLinked: boolean; wakeLock: string }
    /** How much the user has stored; -1 for what does not exist. */
    reportLibrary(): { onlineBase: string; songs: number; liked: number; recent: number }
  }
}

declare global {
  interface Window {
    /** For operators and automation: how the player stands now. */
    ZV_DIAGNOSTICS: typeof diagnostics
  }
}

const library = () => hooks.reportLibrary?.() ?? { onlineBase: '', songs: -1, liked: -1, recent: -1 }

function diagnostics() {
  return {
    clientVersion: VERSION,
    build: CLIENT_BUILD,
    url: location.href,
    onlineBase: library().onlineBase,
    apiBase: API_BASE,
    serviceVersion: _runtimeDiag.serviceVersion,
    playback: hooks.reportPlayer?.() ?? null,
    specSource: '',
    audioContext: 'none',
    realtimeLinked: false,
    wakeLock: 'off',
    ...hooks.reportSound?.(),
    events: [..._runtimeDiag.events],
    lastError: _runtimeDiag.lastError,
  }
}

/** The diagnostics with what this browser has stored. */
export function snapshot() {
  const { songs, liked, recent } = library()
  let localStorageKeys = -1
  try {
    localStorageKeys = localStorage.length
  } catch {
    // Blocked storage is a finding too.
  }
  return { ...diagnostics(), storage: { localStorageKeys, songs, liked, recent } }
}

export function startDiagnostics() {
  window.ZV_DIAGNOSTICS = diagnostics
}
