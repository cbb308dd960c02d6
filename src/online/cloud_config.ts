import type { CloudConfigReply } from '../../protocol/locks'
import { CLOUD_MODE } from '../core/server/api_base'
import { _dataFetch } from './channels'

let _cloudCfgP: Promise<CloudConfigReply | null> | null = null

/** Where a page without a server of its own finds the documents of the lyric locks; null elsewhere. */
export function _cloudCfg(): Promise<CloudConfigReply | null> {
  _cloudCfgP ??= ask().catch(() => null)
  return _cloudCfgP
}

async function ask() {
  if (!CLOUD_MODE) return null
  const reply = await _dataFetch('/api/cloud/config')
  const config: CloudConfigReply | null = await reply.json()
  return config?.ok ? config : null
}
