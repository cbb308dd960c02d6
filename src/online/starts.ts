import { startAccountSession } from './account_session'
import { startBases } from './bases'
import { startOnlineList } from './online_list'
import { startStateSync } from './state_sync'

export const onlineStarts = {
  startBases,
  startOnlineList,
  startStateSync,
  startAccountSession,
}
