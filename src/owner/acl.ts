import type { Acl, AclMode, LibPanelData } from '../../protocol/panel'
import { _imeBusyNow } from '../core/ime'
import { copyOf, part } from '../core/markup'
import { ask } from '../core/server/ask'
import { must, put, server, toast, why } from './page'

/** The rule as it was drawn last, and the names offered with it. */
let ACL: Acl = { mode: 'off', allow: [] }
let drawn = ''
/** The owner has chosen something that the server doesn't know yet. */
let isTouched = false

const radios = () => [...document.querySelectorAll<HTMLInputElement>('[name="aclmode"]')]
const boxes = () => [...document.querySelectorAll<HTMLInputElement>('#accChips input')]
const chosen = () => radios().find(({ checked }) => checked)?.value as AclMode | undefined
const select = (mode: AclMode) => {
  for (const radio of radios()) radio.checked = radio.value === mode
}
/** Names only count in one of the modes. */
const syncChips = () => {
  const isOff = chosen() !== 'allowlist'
  part('#accChips').classList.toggle('off', isOff && boxes().length > 0)
  for (const box of boxes()) box.disabled = isOff
}

function addChip(name: string, checked: boolean) {
  const chip = copyOf('chipMarkup')
  const box = part<HTMLInputElement>('input', chip)
  box.value = name
  box.checked = checked
  part('span', chip).textContent = name
  part('#accChips').append(chip)
}

/** What the owner has chosen and not saved yet stays. */
export function renderACL({ acl, accounts = [] }: LibPanelData) {
  const sig = JSON.stringify([acl, accounts])
  if (isTouched || sig === drawn) return
  drawn = sig
  ACL = { mode: acl.mode, allow: [...(acl.allow ?? [])] }
  select(ACL.mode)
  part('#accChips').replaceChildren()
  const names = new Set([...accounts, ...ACL.allow])
  for (const name of names) addChip(name, ACL.allow.includes(name))
  if (!names.size) part('#accChips').textContent = '暂无可选账号（还没人在 App 注册）'
  syncChips()
  const texts: Record<string, string> = {
    allowlist: `当前白名单 ${ACL.allow.length} 个账号`,
    registered: '当前：任何已注册账号都可访问',
  }
  put('aclCur', texts[ACL.mode] ?? '当前：不校验，任何人可访问')
  part<HTMLButtonElement>('#btnSaveAcl').disabled = false
}

function onAddAccountClick() {
  const field = part<HTMLInputElement>('#accManual')
  const name = field.value.trim()
  if (!name) return
  isTouched = true
  const box = boxes().find(({ value }) => value === name)
  if (box) box.checked = true
  else {
    if (!boxes().length) part('#accChips').replaceChildren()
    addChip(name, true)
  }
  field.value = ''
  select('allowlist')
  syncChips()
}

export function startAcl(load: () => Promise<void>) {
  const save = part<HTMLButtonElement>('#btnSaveAcl')
  for (const radio of radios())
    radio.onchange = () => {
      isTouched = true
      syncChips()
    }
  part('#accChips').onchange = () => {
    isTouched = true
  }
  part('#btnAddAcc').onclick = onAddAccountClick
  part('#accManual').onkeydown = (e) => {
    if (e.key === 'Enter' && !_imeBusyNow(null, e)) onAddAccountClick()
  }
  save.onclick = async () => {
    const mode = chosen()
    if (!mode) return
    const allow = boxes()
      .filter(({ checked }) => checked)
      .map(({ value }) => value)
    save.disabled = true
    try {
      must(await ask(server(), 'POST /api/lib/acl', { body: { mode, allow } }))
      isTouched = false
      drawn = ''
      toast(`放行配置已保存：${mode}`)
      await load()
    } catch (error) {
      toast(`保存失败：${why(error)}`, true)
    }
    save.disabled = false
  }
}
