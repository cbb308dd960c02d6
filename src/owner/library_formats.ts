import { two } from '../core/text'

/** A size: 900 B, 2 KB, 3.1 MB, 2.36 GB. */
export function size(n = 0) {
  if (n >= 1024 ** 3) return `${(n / 1024 ** 3).toFixed(2)} GB`
  if (n >= 1024 ** 2) return `${(n / 1024 ** 2).toFixed(1)} MB`
  return n >= 1024 ? `${(n / 1024).toFixed(0)} KB` : `${n || 0} B`
}

/** A moment in unix seconds: 2026-03-02 08:05. */
export function moment(at = 0) {
  if (!at) return '--'
  const t = new Date(at * 1000)
  return `${t.getFullYear()}-${two(t.getMonth() + 1)}-${two(t.getDate())} ${two(t.getHours())}:${two(t.getMinutes())}`
}

/** How long ago a moment in unix seconds was. */
export function since(at = 0) {
  if (!at) return '--'
  const age = Math.max(0, Date.now() / 1000 - at)
  if (age < 60) return `${Math.round(age)} 秒前`
  if (age < 3600) return `${Math.round(age / 60)} 分钟前`
  return age < 86_400 ? `${Math.round(age / 3600)} 小时前` : `${Math.round(age / 86_400)} 天前`
}
