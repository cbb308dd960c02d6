import { _dbgSpecOn } from '../debug'
import { storedJson, storeJson } from '../store'
import { _runLog, _runLogMirror } from './runlog'

const KEY = 'zv_bc_last'
const MOST = 12

let lines: string[] = []

export function startBreadcrumbs() {
  lines = storedJson<string[]>(KEY, [], Array.isArray)
}

/** A second, shorter trail for the way of big local files into the player, where phones die most: each step is
 *  stored at once and, while debugging, shown. */
export function _bc(message: string) {
  lines = [...lines, `${new Date().toTimeString().slice(0, 8)} ${message}`].slice(-MOST)
  _runLog('bc', message)
  _runLogMirror()
  storeJson(KEY, lines)
  const strip = document.getElementById('bcStrip')
  if (!strip) return
  strip.textContent = lines.join('\n')
  if (_dbgSpecOn) strip.hidden = false
}
