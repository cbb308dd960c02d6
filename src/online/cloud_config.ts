import type { CloudConfigReply } from '../../protocol/locks'
import { CLOUD_MODE } from '../core/server/api_base'
import { ask } from '../core/server/ask'
import { _dataFetch } from './channels'

let _cloudCfgP: Promise<CloudConfigReply | null> | null = null

/** Where a page without a server of its own finds the documents of the lyric locks; null elsewhere. */
export function _cloudCfg(): Promise<CloudConfigReply | null> {
  _cloudCfgP ??= read().catch(() => null)
  return _cloudCfgP
}

async function read() {
  if (!CLOUD_MODE) return null
  const { value } = await ask(_dataFetch, 'GET /api/cloud/config')
  return value?.ok ? (value as CloudConfigReply) : null
}
