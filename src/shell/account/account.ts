/*
 * Runs the card where the user logs in, registers, changes the password or logs out. The session
 * itself is kept elsewhere: the forms hand their input to _accAuth and go by its yes or no, while
 * accountChanged repaints the card with its row in the settings and accountSaid supplies messages.
 * startAccountPanel has to run first, as it makes the pop-up and connects the events.
 */
import { setText } from '../../core/controls'
import { event } from '../../core/events'
import { hooks } from '../../core/hooks'
import { part } from '../../core/markup'
import { isShown } from '../../core/panel'
import { _accLoggedIn, _accName } from '../../core/server/account'
import { chooseApi, chosenApi, inShell, nameOf } from '../../core/server/api_base'
import { setStatus } from '../../core/status/status'
import { _accAuth, accountChanged, accountSaid, EXPIRED, logOut } from '../../online/account_session'
import { makePopUp, type PopUp } from '../pop_up'
import { openRow } from '../settings/row'
import { askForServer } from './server'

const FOCUS_MS = 80

const panel = () => part('#accFloat')
const field = (id: string) => part<HTMLInputElement>(`#${id}`)

let popUp: PopUp | undefined
/** The user came from the songs, and goes on there, logged in or not. */
let _accFromCloud = false
export const backToSongs = event<{ loggedIn: boolean }>('backToSongs')

/**
 * An empty text clears the card's message but leaves the status line as it is.
 */
function _accMsg(text: string) {
  setText(part('#accMsg'), text)
  if (text) setStatus(text)
}

export function _openAccountPanel(message = '', toSongs = false) {
  // Set at each opening, so that an earlier visit from the songs does not linger.
  _accFromCloud = toSongs
  panel().style.display = 'flex' // shells go by it
  popUp?.open()
  // Fills in the known name only where the field is empty; what was typed stays.
  field('accName').value ||= _accName()
  _accMsg(message || (hasExpired() ? EXPIRED : ''))
  // A phone brings up its keyboard: the card has its place by then.
  setTimeout(() => {
    // Whoever was faster may already type his password.
    const isAsked = !_accLoggedIn() && isShown(panel()) && !panel().querySelector('input:focus')
    // After an expired login the name is already there, so only the password is asked for.
    if (isAsked) field(hasExpired() ? 'accPw' : 'accName').focus()
  }, FOCUS_MS)
}

const _accFloatClose = () => popUp?.close()

/**
 * A name that is still known without a login marks a session that ran out; after none at all the
 * name is empty.
 */
const hasExpired = () => !_accLoggedIn() && _accName() !== ''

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
  setText(part('#accRowLogin'), hasExpired() ? '登录已过期' : '登录')
  for (const id of ['accWho', 'accWho2']) setText(part(`#${id}`), _accName() || '--')
}

/** The fields for another password, in place of the buttons. */
function askPassword(open: boolean) {
  part('#accPwForm').hidden = !open
  part('#accUserActs').hidden = open
  // Emptied on opening and on closing, so neither password stays behind in a hidden form.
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

/** The field that was wrong, as a rule, ready to be typed anew. */
function again(id: string) {
  // The user may have closed the card while the answer was on its way.
  if (!isShown(panel())) return
  field(id).focus()
  field(id).select()
}

async function enter(action: 'login' | 'register', wait: string, done: string) {
  // Only the name is trimmed: spaces can belong to a password.
  const name = field('accName').value.trim()
  const password = field('accPw').value
  if (!name || !password) return _accMsg('⚠ 请先填用户名与密码')
  _accMsg(wait)
  if (!(await busy('accBoxGuest', () => _accAuth(action, { name, password }))))
    return again(action === 'login' ? 'accPw' : 'accName')
  _accMsg(done)
  // Asked before closing, since the card is hidden afterwards. Whoever closed it during the wait
  // is not sent to the songs by a late login.
  const toSongs = _accFromCloud && isShown(panel())
  _accFloatClose()
  if (toSongs) backToSongs({ loggedIn: true })
}

async function changePassword() {
  // Both values are read before the request, and success empties the fields.
  const body = { old: field('accPwOld').value, new: field('accPwNew').value }
  if (!(await busy('accPwForm', () => _accAuth('passwd', body)))) return again('accPwOld')
  askPassword(false)
  _accMsg('✅ 密码已更新：其他设备和绑定的曲库要重新登录')
}

const onSubmit = (form: string, run: () => void) => {
  part(`#${form}`).onsubmit = (e) => {
    // Without this the browser would send the form itself and load a page.
    e.preventDefault()
    run()
  }
}

export function startAccountPanel() {
  hooks.openAccountPanel = _openAccountPanel
  // The clean-up on closing: the password is wiped and the card returns to its buttons for the
  // next opening.
  popUp = makePopUp('accFloat', '#accFloatClose', () => {
    panel().style.display = 'none'
    field('accPw').value = ''
    askPassword(false)
    if (_accFromCloud) backToSongs({ loggedIn: false })
  })
  accountChanged.on(paint)
  accountSaid.on(_accMsg)
  // The events report only later changes, so the first state is painted here.
  paint()

  const server = part('#accServer')
  server.hidden = !chosenApi || inShell()
  setText(part('b', server), nameOf(chosenApi))
  part('button', server).onclick = () => chooseApi('')
  void askForServer()

  openRow('accRow', { open: () => _openAccountPanel() })
  part('#accFloatMask').onclick = _accFloatClose
  part('#accFloatClose').onclick = _accFloatClose
  // Enter logs in, never registers.
  onSubmit(
    'accBoxGuest',
    () => void enter('login', '登录中…', '✅ 已登录（喜欢、最近播放、歌单、曲库和锁定歌词跟账号走）'),
  )
  part('#accRegBtn').onclick = () => void enter('register', '注册中…', '✅ 注册成功，已自动登录')
  // Input events bubble up from the fields, so one handler serves them all. Only warnings vanish
  // on typing; a success message stays.
  panel().oninput = () => {
    if (part('#accMsg').textContent?.startsWith('⚠')) _accMsg('')
  }
  part('#accPwChangeBtn').onclick = () => askPassword(true)
  part('#accPwCancel').onclick = () => askPassword(false)
  onSubmit('accPwForm', () => void changePassword())
  part('#accLogoutBtn').onclick = logOut
}
