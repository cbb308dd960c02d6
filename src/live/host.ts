import { inDesktopShell, isComputer } from '../core/platform/platform'
import { LIVE_PORT } from '../settings'
import { askRelay, sendsNow, serviceAt } from './service'

// What starts and stops the service on this computer. The desktop shell has its own way; where the page stands on the
// server's own machine, the service runs already, and a few lines do for the shell.

interface TvLiveState {
  /** "phone" while a computer's broadcast runs. */
  mode?: string
  /** The viewer page for the house. */
  lanUrl?: string
}
interface TvLive {
  start(): Promise<{ ok: boolean; err?: string } | undefined>
  stop(): Promise<unknown>
  status(): Promise<TvLiveState | undefined>
}

declare global {
  interface DesktopBridge {
    tvLive: TvLive
    lanIp: string
    /** In the system's browser. */
    openUrl(url: string): void
  }
}

/** This page can broadcast as a computer. */
let host = inDesktopShell
export const isHost = () => host

let port = LIVE_PORT
/** The service on this machine. By the page's own host name: browsers lead no page of the house to "localhost". */
export const service = () =>
  serviceAt(`http://${/^https?:$/.test(location.protocol) ? location.hostname : 'localhost'}:${port}`)

/** Whose broadcast the service has now, and what to do about it; "" for none. */
export async function otherBroadcast() {
  const state = await service()
    .status()
    .catch(() => ({}))
  const sender = sendsNow(state)
  if (sender === 'handset') return '手机正在直播，请先在手机上结束'
  return sender === 'phone' ? '这台电脑的另一个窗口正在直播，请先在那里结束' : ''
}

const standIn: TvLive = {
  start: () =>
    service()
      .status()
      .then(
        () => ({ ok: true }),
        () => ({ ok: false, err: `直播服务没有回应，请重启服务器（端口 ${port}）` }),
      ),
  stop: () => service().postMode({ mode: 'canvas' }),
  status: () => service().status(),
}

/** The desktop shell's bridge comes first; a shell without one cannot broadcast. */
export const tvLive = () => (inDesktopShell ? window.zvPC?.tvLive : standIn)

export function openOutside(url: string) {
  try {
    if (!window.zvPC?.openUrl) return !inDesktopShell && !!window.open(url, '_blank')
    window.zvPC.openUrl(url)
    return true
  } catch {
    return false
  }
}

const AGAIN_MS = 5000

/** Finds out whether this computer can broadcast. A server that is slow to answer is asked again. */
export async function findHost() {
  while (!host && isComputer) {
    const state = await askRelay().catch(() => null)
    if (state) {
      host = state.own === true && !!state.lanPort
      if (host) port = Number(state.lanPort)
      break
    }
    await new Promise((next) => setTimeout(next, AGAIN_MS))
  }
  document.documentElement.classList.toggle('zv-live-host', host)
  return host
}
