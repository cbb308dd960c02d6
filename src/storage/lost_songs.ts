import { _zvDialog } from '../core/dialog/dialog'
import { hooks } from '../core/hooks'
import { installingKeeps } from '../core/platform/platform'

/** The browser has thrown songs away: the user's own ones need their files again. */
export function tellCleared(count: number, why = '磁盘空间不足') {
  _zvDialog(
    `🎵 浏览器清除了本机的 ${count} 首歌（${why}）`,
    `重新导入这些文件就能继续听，喜欢和播放次数都还在。${installingKeeps ? '把本页安装成应用，浏览器就不会因为磁盘满而清除它们。' : ''}`,
    ['📁 重新导入', '知道了'],
    [() => hooks.chooseSongs?.()],
  )
}

/** Their import came to no end: the page was closed, or the disk was full. */
export function tellUnfinished(names: string[]) {
  const some = names.slice(0, 5).map((name) => `「${name}」`)
  _zvDialog(
    `🎵 有 ${names.length} 首歌上次没存完`,
    `${some.join('')}${names.length > 5 ? '…' : ''}
导入还没完成时页面就关闭了，或者本机空间不足。重新导入这些文件就能继续听，已经存好的歌不受影响。`,
    ['📁 重新导入', '知道了'],
    [() => hooks.chooseSongs?.()],
  )
}
