import { features } from '../audio/features'
import { setStatus } from '../core/status/status'
import { beginTrial, trialStep } from '../core/trial'
import type { ModEngineInstance } from '../modengine/engine'
import { _skinCfg } from '../skins/skin_config'
import { judging } from '../skins/taken_off'
import { _specCfg } from '../spectrum/config'
import { behind, ctx, guarded, H, W } from './frame'

// Scenes, which the engine in the script of its own draws.

let _modEngineR: ModEngineInstance | null = null

/** The page's one engine, made with the first scene. None where its script did not load. */
function _modEngineEnsure() {
  _modEngineR ??= window.ModEngine?.create(ctx.canvas, { onStatus: setStatus }) ?? null
  return _modEngineR
}

/** Draws the scene that is chosen. False: nobody here can. */
export function drawCustom() {
  if (!window.ModEngine) return false
  guarded(drawScene)
  return true
}

const spec = {
  bass: 0,
  mid: 0,
  treble: 0,
  level: 0,
  gate: 0,
  bands: features.spec,
  vars: _skinCfg,
  W: 0,
  H: 0,
}

let shown: object | null = null

function drawScene() {
  const { viz } = _specCfg
  const engine = _modEngineEnsure()
  if (!engine || (viz && judging)) return
  const from = performance.now()
  const { bass, mid, treble, level, gate } = features
  Object.assign(spec, { bass, mid, treble, level, gate, vars: _skinCfg, W, H })
  engine.setTarget(ctx.canvas)
  engine.setViz(viz ?? window.ModEngine?.getBuiltin(_specCfg.vizId))
  engine.frame(performance.now() - behind, spec)
  // Each picture or figure that comes may be one that holds the page.
  if (viz && (viz !== shown || engine.waits())) beginTrial('scene', _specCfg.vizId || undefined)
  shown = viz
  trialStep('scene', performance.now() - from)
}
