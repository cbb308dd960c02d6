import { _CAR_MODE, hasRemote } from '../../core/platform/platform'
import { setStatus } from '../../core/status/status'
import { store, stored } from '../../core/store'

const SEEN = 'zv_hint_seen'

/** Tells a newcomer, once, where songs and settings are. */
function startHint() {
  const hint = document.getElementById('hint')
  if (!hint) return
  if (stored(SEEN) === '1') return hint.remove()
  store(SEEN, '1')
  if (_CAR_MODE) hint.textContent = '点唱片按钮播放 · 点左上角齿轮打开设置'
  else if (hasRemote) hint.textContent = '遥控器方向键移动 · OK 键确认 · 设置是右上角齿轮'
  const hide = () => hint.classList.add('hide')
  setTimeout(hide, hasRemote ? 7000 : 6500)
  document.getElementById('c')?.addEventListener('click', hide, { once: true })
}

export function startChrome() {
  document.title = `QiravoDJ · ${VERSION}`
  setStatus(`QiravoDJ · ${VERSION} · 星空 + 自动配色 + 歌词自动识别`)
  startHint()
}
