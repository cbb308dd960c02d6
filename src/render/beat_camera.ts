import { features } from '../audio/features'
import { clamp } from '../core/text'
import { _skinCfg } from '../skins/skin_config'

const CLOSEST = 1.06

/** How much closer the picture stands: 1 at rest, 1.06 at most. */
export let _camZ = 1

/** Two followers of the bass: where the fast one runs ahead of the slow one, a drum was hit. */
let fast = 0
let slow = 0
let peak = 0

const follow = (value: number, to: number, dt: number, rise: number, fall: number) =>
  value + (to - value) * (1 - Math.exp(-dt / (to > value ? rise : fall)))

export function _camBeatUpdate(dt: number) {
  if (!_skinCfg.camBeat) {
    _camZ = 1
    fast = slow = peak = 0
    return
  }
  const { bass, mid, gate } = features
  const sec = dt ? clamp(dt, 0.001, 0.05) : 0.016
  const deep = bass > 0.55
  const mass = Math.min(1, bass * 0.78 + mid * 0.22)
  const reach = 0.07 + mass * 0.19 + (deep ? 0.095 : 0.018) + gate * 0.045
  fast = follow(fast, bass, sec, deep ? 0.012 : 0.045, deep ? 0.3 : 0.6)
  slow = follow(slow, bass, sec, 0.3, 0.6)
  peak = Math.max(peak, (fast - slow) * 2.4 + gate * 0.1) * 0.99 ** (sec * 60)
  const target = 1 + Math.min(CLOSEST - 1, reach * (0.3 + peak * 1.15))
  _camZ = clamp(_camZ + (target - _camZ) * Math.min(1, sec * 9), 1, CLOSEST)
}
