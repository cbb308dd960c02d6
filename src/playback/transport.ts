import type { OnlineItem } from '../../protocol/library'
import type { PlaylistItem } from './list'

/** The order in which the user saw the songs when starting one; next and previous walk it. Null for the whole list. */
export let _plSrcKeys: string[] | null = null
export function setSrcKeys(keys: string[] | null) {
  _plSrcKeys = keys
}

export function _plCaptureSrc() {}
export function _plSrcKeysSync() {}
export function _plSrcPlayKey(_key: string, _auto = false): boolean {
  return false
}
export function _plFindItemByKey(_key: string): PlaylistItem | OnlineItem | null {
  return null
}
export function _plNext(_user = false) {}
export function _plPrev(_force = false, _user = false) {}
export function _plSrcPeekKey(_dir: number): string {
  return ''
}
/** The song that next will play in list loop or repeat one. */
export function _plNextMarkKey(): string {
  return ''
}
/** The song that next will play, whatever the mode. */
export function _plNextPeekKey(): string {
  return ''
}
/** Paints the mode button. */
export function _plModeUi() {}
export function _plModeBtnClick() {}
