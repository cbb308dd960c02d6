const parts = (version: string) =>
  version
    .replace(/^v/i, '')
    .split('.')
    .map((part) => Number.parseInt(part, 10) || 0)

/** Version `a` is newer than `b`: v9.87 than v9.9, 10.1 than v9.99. */
export function _verNewer(a: string, b: string) {
  const [left, right] = [parts(a), parts(b)]
  for (let i = 0; i < Math.max(left.length, right.length); i++) {
    const more = (left[i] ?? 0) - (right[i] ?? 0)
    if (more) return more > 0
  }
  return false
}
