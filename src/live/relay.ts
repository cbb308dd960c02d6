import type { RelayStatus } from '../../protocol/live'
import { event } from '../core/events'
import { askRelay, housePage, relayPage, serviceAt } from './service'

// What the relay tells: whether something is broadcast, and where in the house it can be seen.

/** The viewer page in this house, "" for none. */
export let lanUrl = ''
/** A broadcast runs somewhere. */
export let isLive = false
export const liveChanged = event('liveChanged')

/** Data this old belongs to no running broadcast, s. */
const FRESH = 12
/** A machine in the house answers at once, ms. */
const PING_MS = 1200

export function setIsLive(live: boolean) {
  if (live === isLive) return
  isLive = live
  liveChanged()
}

let lastFiles: number | null = null

/** Judges one answer; an older relay may leave fields out. */
export function judgeRelay({ ago, files, lan, lanPort }: Partial<RelayStatus>) {
  const held = Number(files) || 0
  const grows = lastFiles !== null && held > lastFiles
  lastFiles = held
  lanUrl = housePage(Array.isArray(lan) ? lan[0] : '', lanPort)
  return held > 0 && (grows || (typeof ago === 'number' && ago >= 0 && ago <= FRESH))
}

export const readRelay = async () => judgeRelay(await askRelay())

/** Asks once. Nobody there counts as no broadcast. */
export async function checkLive() {
  setIsLive(await readRelay().catch(() => false))
  return isLive
}

/** The nearest page that shows the broadcast: bytes cross the internet only when the house cannot be reached. */
export const pickTarget = async () =>
  lanUrl && (await serviceAt(lanUrl.slice(0, -1)).ping(PING_MS)) ? lanUrl : relayPage()
