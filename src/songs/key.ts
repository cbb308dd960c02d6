/** What a song's key is made of. */
interface Named {
  name: string
  size?: number
  file?: File | null
}

/** Who a song is, everywhere: likes, counts, order, locks, stored bytes, rows of libraries. */
export const _plKey = ({ name, size, file }: Named) => `${name}|${size || file?.size || 0}`

/** The two halves of a song's key. Names may hold a bar themselves. */
export const nameOfKey = (key: string) =>
  (key.includes('|') ? key.slice(0, key.lastIndexOf('|')) : key) || key
export const sizeOfKey = (key: string) => Number(key.slice(key.lastIndexOf('|') + 1)) || 0
