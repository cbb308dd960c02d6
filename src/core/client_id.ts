import { store, stored } from './store'

let id = ''

/** Names this browser to the server; made once and kept. */
export function _zvCid() {
  if (!id) {
    id = stored('zv_cid') || `c${Date.now().toString(36)}${Math.random().toString(36).slice(2, 7)}`
    store('zv_cid', id)
  }
  return id
}
