import { event } from '../core/events'
import { setStatus, whenQuiet } from '../core/status/status'
import { broughtDown } from '../core/trial'
import { _specCfg, setSpec } from '../spectrum/config'
import { _skinCurrentPack, _skinSwitchCur } from './packs'
import { _skinSave, skinReplaced } from './skin_config'
import { _specModBuiltin, _specModCurrentPack, chooseSpecMod } from './spectrum_mods'

// A skin or a scene that brought the page down when it was open last is taken off before it is shown again.

/** Nothing of strangers is drawn until the start has judged the last time. */
export let judging = false
export const looksJudged = event('looksJudged')

export async function startTakenOff() {
  judging = true
  const [skin, scene] = await Promise.all([broughtDown('skin'), broughtDown('scene')])
  const worn = _skinCurrentPack()
  const isItsScene = Array.isArray(worn.specForms) && worn.specForms.some((form) => form?.v === scene)
  if (skin || isItsScene) takeOff(worn.name, takeOffSkin)
  else if (scene) takeOff(_specModCurrentPack().name, () => chooseSpecMod(_specModBuiltin()))
  if (scene && _specCfg.shape === 'custom') setSpec({ shape: 'mirror', vizId: '', viz: null })
  judging = false
  looksJudged()
}

function takeOff(name: string, run: () => void) {
  run()
  whenQuiet(() => setStatus(`⚠ 「${name}」上次让播放器卡住了，已经换下`))
}

function takeOffSkin() {
  if (!_skinCurrentPack().builtin) return _skinSwitchCur('default')
  _skinSave({ bgImg: '' })
  skinReplaced()
}
