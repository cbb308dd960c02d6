export function _plShufflePick(_seq: string[]): string {
  return ''
}
export function _plShufflePeekKey(_seq: string[]): string {
  return ''
}
export function _plHistPush(_key: string) {}
export function _plHistSeed(_key: string) {}
export function _plHistPrevKey(): string {
  return ''
}
export function _plHistBack(): boolean {
  return false
}
