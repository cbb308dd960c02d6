import { _zvDialog } from '../../core/dialog/dialog'
import { askedApi, chooseApi, nameOf, setLink } from '../../core/server/api_base'
import { restoring } from '../../playback/going_on/interrupted'
import { _plLibReady } from '../../storage/library_ready'

/** A link wants the account to be with another server. */
export async function askForServer() {
  if (!askedApi) return
  // A reload does not ask again.
  setLink('api')
  // The start has its own word about the last song.
  await _plLibReady
  await restoring
  _zvDialog(
    '换用别的服务器？',
    `打开的链接想把账号换到服务器 ${nameOf(askedApi)}。\n以后登录时，用户名和密码会发到那里。不认识它就不要换。`,
    ['换用', '不换'],
    [() => chooseApi(askedApi)],
    { careful: true },
  )
}
