import { _dialogClose, _zvDialog } from '../../core/dialog/dialog'
import { hooks } from '../../core/hooks'
import { part } from '../../core/markup'
import { inPhoneApp } from '../../core/platform/platform'
import { setStatus } from '../../core/status/status'
import { _plImportLocalFiles, keepPath, songsImported } from '../../playback/copies/import'
import { _plTab } from '../list_state'
import { showTab } from '../tabs/tabs'

/** A file of the folder that the user chose in the phone app. */
interface PickedFileRef {
  name: string
  url: string
  /** Its path in the folder, under one name or the other. */
  rel?: string
  path?: string
}

declare global {
  interface AndroidBridge {
    pickFolder(): void
  }
  interface Window {
    /** Bridge of the phone app: its own folder picker answers through `_zvOnFolderPicked`. */
    _zvOnFolderPicked?: typeof _zvOnFolderPicked
  }
}

const DROP_MAX = 2000
/** While files are over the window, the browser says so several times a second. */
const OVER_MS = 700

const _canPickFolder = () => 'webkitdirectory' in document.createElement('input')

const open = (id: 'folderInput' | 'localInput') => part<HTMLInputElement>(`#${id}`).click()

let question: HTMLElement | undefined
/** Asks for songs of this device. */
export function _plAddBtnClick() {
  if (!inPhoneApp && !_canPickFolder()) return open('localInput')
  question = _zvDialog(
    '🎵 添加本地歌曲',
    '选择导入方式（已添加的歌曲不会被清空）：',
    ['📁 整个文件夹', '🎵 选择文件（可多选）'],
    [inPhoneApp ? pickInApp : () => open('folderInput'), () => open('localInput')],
  )
}

function pickInApp() {
  try {
    // Called on the bridge itself: a method taken off it does not work.
    if (!window.zvAndroid?.pickFolder) throw new Error('no picker')
    window.zvAndroid.pickFolder()
  } catch {
    setStatus('⚠️ 文件夹选择不可用')
  }
}

/** The phone app calls this with the files of the chosen folder. */
async function _zvOnFolderPicked(list?: PickedFileRef[]) {
  if (!list?.length) {
    setStatus('⚠️ 文件夹里没有找到音频文件')
    return
  }
  setStatus(`📂 正在读取 ${list.length} 个文件…`)
  const files: File[] = []
  // A few at a time: a phone cannot hold a whole collection that is on its way.
  const queue = list.entries()
  const worker = async () => {
    for (const [i, ref] of queue) {
      const file = await fetchFile(ref)
      if (file) files[i] = file
    }
  }
  try {
    await Promise.all([worker(), worker(), worker(), worker()])
  } catch (error) {
    setStatus(`⚠️ 读取文件失败：${(error as Error).message}`)
    return
  }
  try {
    const read = files.filter(Boolean)
    if (read.length) await _plImportLocalFiles(read)
    else setStatus('⚠️ 没有找到音频文件')
  } catch (error) {
    setStatus(`⚠️ 导入失败：${(error as Error).message}`)
  }
}

async function fetchFile({ name, url, rel, path }: PickedFileRef) {
  const reply = await fetch(url)
  // The page of an error is no song. Files without a protocol of their own answer 0.
  if (reply.status >= 400) return null
  const body = await reply.blob()
  const file = new File([body], name, { type: body.type || 'audio/mpeg' })
  keepPath(file, rel || path || '')
  return file
}

export function startImport() {
  for (const id of ['folderInput', 'localInput']) {
    const input = part<HTMLInputElement>(`#${id}`)
    input.addEventListener('change', () => {
      const files = [...(input.files ?? [])]
      input.value = '' // the same files can be chosen again
      void _plImportLocalFiles(files)
    })
  }
  hooks.chooseSongs = _plAddBtnClick
  window._zvOnFolderPicked = _zvOnFolderPicked
  songsImported.on(() => {
    document.getElementById('hint')?.classList.add('hide')
    if (_plTab !== 'all') showTab('all') // the new songs are in view
  })
  _plDropImportInit()
}

/** Files and folders can be dropped anywhere on the page. */
function _plDropImportInit() {
  const overlay = part('#dropOverlay')
  let timer = 0
  const show = (on: boolean) => {
    clearTimeout(timer)
    overlay.hidden = !on
    // Some drags end without a word, as when Escape is pressed.
    if (on) timer = window.setTimeout(show, OVER_MS, false)
  }
  const onFiles = (
    type: 'dragenter' | 'dragover' | 'drop',
    act: (e: DragEvent, data: DataTransfer) => void,
  ) =>
    addEventListener(type, (e) => {
      if (!e.dataTransfer?.types.includes('Files')) return
      e.preventDefault()
      act(e, e.dataTransfer)
    })
  onFiles('dragenter', () => show(true))
  onFiles('dragover', (_, data) => {
    data.dropEffect = 'copy'
    show(true)
  })
  addEventListener('dragleave', (e) => {
    if (!e.relatedTarget) show(false)
  })
  onFiles('drop', (_, data) => {
    show(false)
    if (question?.isConnected) _dialogClose() // this is the answer
    // Both are gone after the first wait.
    const plain = [...data.files]
    const entries = [...data.items].map((item) => item.webkitGetAsEntry?.()).filter((entry) => !!entry)
    void dropped(entries, plain)
  })
}

async function dropped(entries: FileSystemEntry[], plain: File[]) {
  const room = { left: DROP_MAX }
  const files = await walk(entries, room).catch(() => [])
  await _plImportLocalFiles(files.length ? files : plain)
  if (room.left < 0)
    _zvDialog(
      '🎵 只导入了一部分',
      `一次最多拖入 ${DROP_MAX} 个文件，其余的没有导入。整个文件夹请用「添加本地歌曲 → 📁 整个文件夹」导入，数量不限。`,
    )
}

/** The files below the entries, in their order. What cannot be read is left out. */
const walk = async (entries: FileSystemEntry[], room: { left: number }): Promise<File[]> =>
  (
    await Promise.all(
      entries.map((entry) =>
        entry.isFile
          ? fileOf(entry as FileSystemFileEntry, room)
          : filesIn(entry as FileSystemDirectoryEntry, room),
      ),
    )
  ).flat()

async function fileOf(entry: FileSystemFileEntry, room: { left: number }): Promise<File[]> {
  if (room.left-- <= 0) return []
  const file = await new Promise<File | null>((resolve) => entry.file(resolve, () => resolve(null)))
  if (!file) return []
  keepPath(file, entry.fullPath)
  return [file]
}

async function filesIn(entry: FileSystemDirectoryEntry, room: { left: number }): Promise<File[]> {
  const files: File[] = []
  const reader = entry.createReader()
  // A folder comes in batches; an empty one is its end.
  while (room.left >= 0) {
    const batch = await new Promise<FileSystemEntry[]>((resolve) =>
      reader.readEntries(resolve, () => resolve([])),
    )
    if (!batch.length) break
    files.push(...(await walk(batch, room)))
  }
  return files
}
