import type { CloudConfigReply } from '../../protocol/locks'
import { _accToken } from '../core/server/account'
import { CLOUD_MODE } from '../core/server/api_base'
import { ask } from '../core/server/ask'
import { _dataFetch } from './channels'

/** The answer, which is another one for each login. */
let known: { token: string; config: Promise<CloudConfigReply | null> } | null = null

/** Where a page without a server of its own finds the documents of the lyric locks; null elsewhere. */
export function _cloudCfg(): Promise<CloudConfigReply | null> {
  const token = _accToken()
  if (known?.token !== token) known = { token, config: read().catch(() => null) }
  return known.config
}

async function read() {
  if (!CLOUD_MODE) return null
  const { value } = await ask(_dataFetch, 'GET /api/cloud/config')
  return value?.ok ? (value as CloudConfigReply) : null
}
