import { setText, showRows } from '../../core/controls'
import { _zvTrapFocus } from '../../core/dialog/focus_trap'
import { hooks } from '../../core/hooks'
import { addLayer } from '../../core/layers'
import { part } from '../../core/markup'
import { _accLoggedIn, _accName } from '../../core/server/account'
import { setStatus } from '../../core/status/status'
import { _accAuth, accountChanged, accountSaid, logOut } from '../../online/account_session'
import { _plTab } from '../../playlist/list_state'
import { setPlayerPanel } from '../../playlist/panel/panel'
import { showTab } from '../../playlist/tabs/tabs'

const FOCUS_MS = 80

const panel = () => part('#accFloat')
const field = (id: string) => part<HTMLInputElement>(`#${id}`)

/** Ends what holds only while the panel is open. */
let release: (() => void) | null = null
/** The user came from the online tab, and goes on there. */
let _accFromCloud = false

function _accMsg(text: string) {
  setText(part('#accMsg'), text)
  if (text) setStatus(text)
}

export function _openAccountPanel(message = '', toSongs = false) {
  _accFromCloud = toSongs
  if (!release) {
    const opener = document.activeElement as HTMLElement | null
    const letGo = _zvTrapFocus(panel(), () => part('#accFloatClose'))
    release = () => {
      letGo()
      opener?.focus({ preventScroll: true })
    }
    panel().hidden = false
    part('#accFloatClose').focus({ preventScroll: true })
  }
  _accMsg(message)
  // A phone brings up its keyboard: the card has its place by then.
  setTimeout(() => {
    if (!_accLoggedIn() && !panel().hidden) field('accName').focus()
  }, FOCUS_MS)
}

export function _accFloatClose() {
  if (!release) return
  panel().hidden = true
  field('accPw').value = ''
  askPassword(false)
  release()
  release = null
}

function paint() {
  const known = _accLoggedIn()
  for (const [id, on] of Object.entries({
    accBoxGuest: !known,
    accBoxUser: known,
    accRowLb: !known,
    accRowLogin: !known,
    accRowUser: known,
  }))
    part(`#${id}`).hidden = !on
  for (const id of ['accWho', 'accWho2']) setText(part(`#${id}`), _accName() || '--')
}

/** The fields for another password, in place of the buttons. */
function askPassword(open: boolean) {
  part('#accPwForm').hidden = !open
  part('#accUserActs').hidden = open
  for (const id of ['accPwOld', 'accPwNew']) field(id).value = ''
  if (open) field('accPwOld').focus()
}

/** Its buttons rest while the service is asked. */
async function busy(form: string, work: () => Promise<boolean>) {
  const buttons = document.querySelectorAll<HTMLButtonElement>(`#${form} button`)
  for (const button of buttons) button.disabled = true
  const done = await work()
  for (const button of buttons) button.disabled = false
  return done
}

async function enter(action: 'login' | 'register', wait: string, done: string) {
  const name = field('accName').value.trim()
  const password = field('accPw').value
  if (!name || !password) return _accMsg('⚠ 请先填用户名与密码')
  _accMsg(wait)
  if (!(await busy('accBoxGuest', () => _accAuth(action, { name, password })))) return
  _accMsg(done)
  const toSongs = _accFromCloud && !panel().hidden
  _accFloatClose()
  if (!toSongs) return
  setPlayerPanel(true)
  if (_plTab !== 'online') showTab('online')
}

async function changePassword() {
  const body = { old: field('accPwOld').value, new: field('accPwNew').value }
  if (!(await busy('accPwForm', () => _accAuth('passwd', body)))) return
  askPassword(false)
  _accMsg('✅ 密码已更新')
}

const onSubmit = (form: string, run: () => void) => {
  part(`#${form}`).onsubmit = (e) => {
    e.preventDefault()
    run()
  }
}

export function startAccountPanel() {
  hooks.openAccountPanel = _openAccountPanel
  addLayer('accFloat', {
    isOpen: () => !panel().hidden,
    back: _accFloatClose,
    follows: panel,
    escape: _accFloatClose,
    escapesFields: true,
  })
  accountChanged.on(paint)
  accountSaid.on(_accMsg)
  showRows('accRow')
  paint()

  part('#accRow').onclick = () => _openAccountPanel()
  part('#accFloatMask').onclick = _accFloatClose
  part('#accFloatClose').onclick = _accFloatClose
  // Enter logs in, never registers.
  onSubmit('accBoxGuest', () => void enter('login', '登录中…', '✅ 已登录（皮肤/收藏跟账号走）'))
  part('#accRegBtn').onclick = () => void enter('register', '注册中…', '✅ 注册成功，已自动登录')
  panel().oninput = () => {
    if (part('#accMsg').textContent?.startsWith('⚠')) _accMsg('')
  }
  part('#accPwChangeBtn').onclick = () => askPassword(true)
  part('#accPwCancel').onclick = () => askPassword(false)
  onSubmit('accPwForm', () => void changePassword())
  part('#accLogoutBtn').onclick = logOut
}
