import { startAccountSession } from './account_session'
import { startBases } from './bases'
import { startOnlineList } from './online_list'

export const onlineStarts = {
  startBases,
  startOnlineList,
  startAccountSession,
}
