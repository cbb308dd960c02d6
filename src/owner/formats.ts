/** A size: 900 B, 1.5 KB, 3.1 MB, 2.36 GB. */
export function bytes(n?: number | null) {
  if (n == null || Number.isNaN(n)) return '--'
  if (n < 1024) return `${n} B`
  if (n < 1024 ** 2) return `${(n / 1024).toFixed(1)} KB`
  return n < 1024 ** 3 ? `${(n / 1024 ** 2).toFixed(1)} MB` : `${(n / 1024 ** 3).toFixed(2)} GB`
}

/** How long something has run. */
export function duration(seconds = 0) {
  const s = Math.max(0, Math.floor(seconds || 0))
  const [d, h, m] = [Math.floor(s / 86_400), Math.floor((s % 86_400) / 3600), Math.floor((s % 3600) / 60)]
  if (d) return `${d} 天 ${h} 小时`
  return h ? `${h} 小时 ${m} 分` : `${m} 分 ${s % 60} 秒`
}

/** How long ago something was, from its age in seconds. */
export function ago(age?: number | null) {
  if (age == null || age < 0) return '无'
  if (age < 60) return `${age} 秒前`
  if (age < 3600) return `${Math.floor(age / 60)} 分钟前`
  return age < 86_400 ? `${Math.floor(age / 3600)} 小时前` : `${Math.floor(age / 86_400)} 天前`
}

/** The time of day of a moment in unix seconds. */
export const clock = (at: number) => new Date(at * 1000).toLocaleTimeString('zh-CN', { hour12: false })
