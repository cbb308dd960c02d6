import { _tnSet, paintChosen, setText } from '../../core/controls'
import { emptyTaken } from '../../core/double_tap'
import { _imeBusyNow } from '../../core/ime'
import { copyOf, part } from '../../core/markup'
import { onSecondTap } from '../../core/second_tap'
import { setStatus } from '../../core/status/status'
import { _skinCurrentPack } from '../../skins/packs'
import {
  _SK_OFFICIAL_PRESETS,
  _skIsOfficial,
  _skPreAll,
  _skPreApply,
  deletePreset,
  type SkinPreset,
  savePreset,
} from '../../skins/presets'

const OFFICIAL = '官方：DJ / 标准 / 轻音乐'

/** The preset chosen or saved last. */
let _skPreCur = ''

function _skPreLabel() {
  const official = _skIsOfficial(_skPreCur)
  if (!official && !_skPreAll().some(({ name }) => name === _skPreCur)) _skPreCur = ''
  setText(part('#skPreSel span'), `${_skPreCur ? _skPreCur + (official ? '（官方）' : '') : OFFICIAL} ▾`)
  setText(part('#skPreCurV'), _skPreCur ? _skPreCur + (official ? '·官方' : '') : OFFICIAL)
  for (const name of ['#skPreSel span', '#skPreCurV']) part(name).translate = official || !_skPreCur
  part<HTMLButtonElement>('#skPreDel').disabled = !_skPreCur || official
}
export function _skPreRefresh() {
  _skPreLabel()
  showPresets(false)
}

function _skPrePickerOpen() {
  const list = part('#skPreDd')
  _tnSet(part('#skSelDd'), false)
  if (list.hidden) list.replaceChildren(...[..._SK_OFFICIAL_PRESETS, ..._skPreAll()].map(makeOption))
  showPresets(!!list.hidden)
}
/** The button that opens the list does not stand right before it. */
export function showPresets(open: boolean) {
  part('#skPreDd').hidden = !open
  part('#skPreSel').setAttribute('aria-expanded', String(open))
}

function makeOption({ name, spec }: SkinPreset) {
  const official = _skIsOfficial(name)
  const option = copyOf('skinParts', '.sk-preset')
  part('span', option).textContent = name
  part('span', option).translate = official
  part('small', option).textContent = official ? '（官方）' : ''
  if (official) option.title = `官方模式：一键切换到${name}的完整皮肤+频谱配置，不可删除`
  option.dataset.pal = String(spec?.palette ?? 'rainbow')
  paintChosen(option, name === _skPreCur)
  option.onclick = () => {
    if (!_skPreApply(name)) return
    _skPreCur = name
    _skPreLabel()
    showPresets(false)
    part('#skPreSel').focus({ preventScroll: true })
    setStatus(official ? `✅ 已切换到「${name}」` : `✅ 已套用预设「${name}」（${_skinCurrentPack().name}）`)
  }
  return option
}

function _skPreSave() {
  const field = part<HTMLInputElement>('#skPreName')
  const { name, count, fits } = savePreset(field.value)
  _skPreCur = name
  emptyTaken(field)
  _skPreRefresh()
  setStatus(
    fits
      ? `💾 预设「${name}」已保存（皮肤「${_skinCurrentPack().name}」共 ${count} 个）`
      : `⚠ 预设「${name}」没有保存（本机存储不足，重启后会消失）`,
  )
}

function _skPreDelete() {
  const name = _skPreCur
  deletePreset(name)
  _skPreCur = ''
  _skPreRefresh()
  setStatus(`🗑 预设「${name}」已删除`)
}

export function startPresetBranch() {
  const field = part<HTMLInputElement>('#skPreName')
  part('#skPreSel').onclick = _skPrePickerOpen
  part('#skPreSave').onclick = _skPreSave
  onSecondTap(part('#skPreDel'), _skPreDelete)
  field.onkeydown = (e) => {
    if (e.key === 'Enter' && !_imeBusyNow(field, e)) _skPreSave()
  }
}
