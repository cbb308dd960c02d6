import { _copyText } from '../../core/clipboard'
import { _dialogClose, _dialogShow } from '../../core/dialog/dialog'
import { copyOf, part } from '../../core/markup'
import { _isAndroid, _isIOS, inDesktopShell } from '../../core/platform/platform'
import { _runLog } from '../../core/runlog/runlog'
import { ask, serverAt } from '../../core/server/ask'
import { setStatus } from '../../core/status/status'
import { _exportSkinDoc, type GuideKind } from '../../skins/documents/mod_text'

// The making guide on its way to an AI: as a file to download, on phones through the system's share sheet. What that
// refuses goes as text, and at last by a card that can save or copy it.

const log = (what: string) => _runLog('share', what)

/** Copies the task for an AI, and hands over the guide that belongs to it. */
export async function _mkGuide(kind: GuideKind = 'spec') {
  const { file, fname, clip } = _exportSkinDoc(kind)
  const copied = await _copyText(clip)
  _dlJson(file, fname, clip)
  // Phones download nothing: the share sheet or the card speaks for itself.
  if (copied && !_isIOS)
    setStatus(`✅ ${_shareIsMobile() ? '' : '指导文件已下载 + '}制作文档已复制——打开 AI 直接粘贴即可`)
}

/** Televisions and cars have no share sheet that leads anywhere. */
const _shareIsMobile = () => !inDesktopShell && (_isIOS || _isAndroid)

/** Chat apps take text files, not JSON. */
const asText = (fname: string) => fname.replace(/\.json\s*$/i, '.txt')

function _dlJson(doc: object, fname: string, clip: string) {
  try {
    const json = JSON.stringify(doc, null, 2)
    if (_shareIsMobile())
      void _shareDocToApp(fname, new File([json], asText(fname), { type: 'text/plain' }), clip)
    else _dlJsonFallback(new Blob([json], { type: 'application/json' }), fname)
  } catch {
    setStatus('⚠ 导出失败（浏览器限制，请用电脑端）')
  }
}

function _dlJsonFallback(blob: Blob, fname: string) {
  const link = document.createElement('a')
  link.href = URL.createObjectURL(blob)
  link.download = fname
  document.body.append(link)
  link.click()
  setTimeout(() => {
    URL.revokeObjectURL(link.href)
    link.remove()
  }, 15_000)
}

function canShare(data: ShareData) {
  try {
    return navigator.canShare?.(data) ?? true
  } catch {
    return false
  }
}

export async function _shareDocToApp(fname: string, file: File, clip: string) {
  const hint = '——豆包里若只见网址，长按输入框粘贴发送（全文已在剪贴板）'
  const toCard = (why: string) => {
    log(`${why} -> card`)
    _mkShareCard(fname, clip)
  }
  /** False when the sheet was refused or closed. */
  const share = async (what: string, data: ShareData, done: string) => {
    try {
      await navigator.share({ title: fname, ...data })
    } catch {
      return false
    }
    log(`${what} share resolved`)
    setStatus(done + hint)
    return true
  }

  if (!('share' in navigator)) return toCard('no share api')
  const files = { files: [file] }
  if (canShare(files)) {
    log(`stage1 file ${file.name} ${file.size}B`)
    if (await share('file', files, '✅ 已分享 txt 文档')) return
    log('file rejected -> text')
  } else log('files unsupported -> text')
  if (!canShare({ text: clip || fname })) return toCard('text unsupported')
  log(`stage2 text len=${clip.length}`)
  if (!(await share('text', { text: clip }, '✅ 已唤起分享'))) toCard('text rejected')
}

function _mkShareCard(fname: string, clip: string) {
  const card = copyOf('shareCardMarkup')
  const save = part('#skShareDl', card)
  save.onclick = () => download(fname, clip)
  part('#skShareCopy', card).onclick = async () =>
    setStatus((await _copyText(clip)) ? '📋 已复制——打开 AI 直接粘贴即可' : '⚠ 复制失败，请重试')
  part('#skShareClose2', card).onclick = _dialogClose
  _dialogShow(card, save)
}

/** Phones save a text only when a server sends it as a download. */
async function download(fname: string, clip: string) {
  log('card dl click')
  setStatus('⏳ 正在生成下载…')
  try {
    const body = { text: clip, fname: asText(fname) }
    const { value } = await ask(serverAt(location.origin), 'POST /api/share-doc', { body })
    if (!value?.url) throw new Error(value?.error)
    log('card dl url')
    location.assign(value.url)
    setStatus('⬇️ 已开始下载——打开系统「文件」App 的「下载项」找到文档，即可分享给豆包等其他 App')
  } catch {
    log('card dl err')
    await _copyText(clip)
    setStatus('⚠ 下载未触发，全文已复制——去豆包长按粘贴发送')
  }
}
