import type { keep } from './db/kept'
import { pageHidden, pageLeft } from './page_life'
import { onStoredElsewhere, storedJson, storeJson } from './store'
import { isRecord } from './text'

const SAVE_MS = 1200

/** A map in key-value storage that keeps the keys added last; a changed value keeps its key's place. Changes are
 *  written together, 1.2 s after the first of them or when the page goes. */
export class StoredMap<T> {
  private map = new Map<string, T>()
  private timer = 0

  /** `read` makes a value of what was stored, or undefined of what is none. */
  constructor(
    private storeKey: string,
    private most: number,
    private read: (value: unknown) => T | undefined,
    /** How it is stored: with `keep` when a person would miss it. */
    private save: typeof keep = storeJson,
  ) {}

  start() {
    this.load()
    onStoredElsewhere([this.storeKey], () => this.timer || this.load())
    // Another tab may have written meanwhile: without a change of our own there is nothing to save.
    const save = () => {
      if (this.timer) this.flush()
    }
    pageHidden.on(save)
    pageLeft.on(save)
  }

  load() {
    this.map.clear()
    for (const [key, stored] of Object.entries(storedJson(this.storeKey, {}, isRecord))) {
      const value = this.read(stored)
      if (key && value !== undefined) this.map.set(key, value)
    }
  }

  get size() {
    return this.map.size
  }
  get(key: string) {
    return this.map.get(key)
  }

  set(key: string, value: T) {
    this.map.set(key, value)
    for (const oldest of this.map.keys()) {
      if (this.map.size <= this.most) break
      this.map.delete(oldest)
    }
    this.saveSoon()
  }

  delete(key: string) {
    const had = this.map.delete(key)
    if (had) this.saveSoon()
    return had
  }

  flush() {
    clearTimeout(this.timer)
    this.timer = 0
    this.save(this.storeKey, Object.fromEntries(this.map))
  }
  private saveSoon() {
    this.timer ||= window.setTimeout(() => this.flush(), SAVE_MS)
  }
}
