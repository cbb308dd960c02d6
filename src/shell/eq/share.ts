import { _copyText } from '../../core/clipboard'
import type { LayerId } from '../../core/layers'
import { part } from '../../core/markup'
import { setStatus } from '../../core/status/status'
import {
  _eqShareApply,
  _eqShareDecode,
  _eqShareEncode,
  _peqShareApply,
  _peqShareDecode,
  _peqShareEncode,
} from './codes'
import { makeOverlay } from './overlay'

interface Format<T> {
  id: LayerId
  /** What is shared, as the headings name it. */
  what: string
  encode(): string
  decode(code: string): T | null
  apply(curve: T): unknown
  hint: string
  copied: string
  refused: string
  imported: string
}

/** The dialog that shows a code to be copied, or takes one. */
function makeShare<T>(format: Format<T>) {
  const overlay = makeOverlay(format.id, 'eqShareMarkup')

  const show = (mode?: string) =>
    overlay.open((layer) => {
      const takes = mode === 'import'
      const area = part<HTMLTextAreaElement>('textarea', layer)
      const [act, shut] = layer.querySelectorAll('button') as unknown as [HTMLElement, HTMLElement]
      const title = `${takes ? '导入' : '分享'}${format.what}`
      part('h2', layer).textContent = title
      part('[role=dialog]', layer).ariaLabel = title
      area.ariaLabel = title
      area.readOnly = !takes
      if (takes) area.placeholder = format.hint
      else area.value = format.encode()
      act.textContent = takes ? '导入' : '复制分享码'
      act.onclick = () => (takes ? take(area) : void copy(area))
      shut.onclick = overlay.close
      area.oninput = () => area.removeAttribute('aria-invalid')
      return takes ? area : act
    })

  async function copy(area: HTMLTextAreaElement) {
    const done = await _copyText(area.value)
    if (!done) area.focus()
    area.select()
    setStatus(done ? format.copied : '📋 已选中，按 Ctrl+C 复制')
  }

  function take(area: HTMLTextAreaElement) {
    const curve = format.decode(area.value)
    if (!curve) {
      area.ariaInvalid = 'true'
      return setStatus(format.refused)
    }
    format.apply(curve)
    overlay.close()
    setStatus(format.imported)
  }
  return { show, close: overlay.close }
}

const eqHook = { encode: _eqShareEncode, decode: _eqShareDecode, apply: _eqShareApply }
const peqHook = { encode: _peqShareEncode, decode: _peqShareDecode, apply: _peqShareApply }
type Dialog = ReturnType<typeof makeShare>

declare global {
  interface Window {
    __zvEqShare: typeof eqHook & Dialog
    __zvPeqShare: typeof peqHook & Dialog
  }
}

export function startEqShare() {
  const eq = makeShare({
    id: 'zvEqShareOverlay',
    what: ' EQ 曲线',
    encode: () => _eqShareEncode(),
    decode: _eqShareDecode,
    apply: _eqShareApply,
    hint: '粘贴 ZVEQ1: 开头的分享码',
    copied: '📋 EQ 分享码已复制',
    refused: '⚠ 分享码无效：需要 ZVEQ1: 加 10 个 -10~10 的数值',
    imported: '✅ 已导入 EQ 曲线（自定义）',
  })
  const peq = makeShare({
    id: 'zvPeqShareOverlay',
    what: '参数 EQ',
    encode: () => _peqShareEncode(),
    decode: _peqShareDecode,
    apply: _peqShareApply,
    hint: '粘贴 ZVPEQ1: 开头的 5 段分享码',
    copied: '📋 参数 EQ 分享码已复制',
    refused: '⚠ 分享码无效：需要 ZVPEQ1: 加 5 组 频率,Q,增益',
    imported: '✅ 已导入参数 EQ 曲线',
  })
  window.__zvEqShare = { ...eqHook, ...eq }
  window.__zvPeqShare = { ...peqHook, ...peq }
  part('#eqShareBtn').onclick = () => eq.show('share')
  part('#eqImportBtn').onclick = () => eq.show('import')
}
