import type {
  AccountReply,
  AuthReply,
  Credentials,
  PairResolveReply,
  PairState,
  PasswordChange,
} from './account'
import type { DiagnosticsUpload, HeartbeatBody, HeartbeatReply } from './client'
import type { HealthReply } from './health'
import type { OnlineConfigReply, OnlineListReply, SpectrumMeta, UploadReply } from './library'
import type { LiveModeRequest, LiveNow, RelayStatus, RenderServiceStatus, TvStat } from './live'
import type { CloudConfigReply, CloudWriteReply, LockDelete, LockReply, LockUpload } from './locks'
import type {
  MarketListReply,
  MarketModReply,
  MarketReview,
  MarketUploadReply,
  ReviewListReply,
  ShareDoc,
  ShareDocReply,
} from './market'
import type { Acl, ClientDiagReply, LibLyricReply, LibLyricSave, LibPanelData, PanelData } from './panel'
import type { RecognizeReply, RecognizeRequest, SearchRequest } from './recognition'
import type { CloudState, StateReply } from './state'

interface Done {
  ok: boolean
  error?: string
}

/** What a page asks a server for, by method and path: what it sends, and the JSON that it gets. */
export interface Requests {
  'GET /api/health': { reply: HealthReply }
  /** The app packages that the owner hands out. */
  'GET /api/apk-list': { reply: { ok: boolean; items: { name: string; size: number }[] } }
  'POST /api/client/param': { body: HeartbeatBody; reply: HeartbeatReply }
  'POST /api/client/diag': { body: DiagnosticsUpload; reply: Done }

  'GET /api/account/me': { reply: AccountReply }
  'POST /api/account/login': { body: Credentials; reply: AuthReply }
  'POST /api/account/register': { body: Credentials; reply: AuthReply }
  'POST /api/account/passwd': { body: PasswordChange; reply: AuthReply }
  'POST /api/account/logout': { body: object; reply: Done }
  'POST /api/pair/resolve': { body: { code: string }; reply: PairResolveReply }

  'GET /api/state': { reply: StateReply }
  /** `merged` in the address: `updatedAt` of the document that the sender has seen. 409 when there is a newer one. */
  'PUT /api/state': { body: CloudState; reply: Done & { updatedAt?: number } }
  'GET /api/locks': { reply: LockReply }
  /** `updatedAt`: the time under which it is stored. 409 when there is a newer one. */
  'POST /api/locks': { body: LockUpload; reply: Done & { updatedAt?: number } }
  'GET /api/cloud/config': { reply: CloudConfigReply }
  'GET /api/cloud/lock': { reply: CloudWriteReply }
  'POST /api/cloud/lock_del': { body: LockDelete; reply: Done }

  'GET /api/online/config': { reply: OnlineConfigReply }
  'GET /api/online/list': { reply: OnlineListReply }
  'GET /api/online/spectrum': { reply: SpectrumMeta }
  'POST /api/online/upload': { body: Blob; reply: UploadReply }

  'GET /api/skins/list': { reply: MarketListReply }
  'GET /api/skins/mod': { reply: MarketModReply }
  'POST /api/skins/upload': { body: Blob; reply: MarketUploadReply }
  /** These two are for the owner's page. */
  'GET /api/skins/pending': { reply: ReviewListReply }
  'POST /api/skins/review': { body: MarketReview; reply: Done }
  'POST /api/share-doc': { body: ShareDoc; reply: ShareDocReply }

  'POST /api/recognize': { body: RecognizeRequest; reply: RecognizeReply }
  'POST /api/search': { body: SearchRequest; reply: RecognizeReply }

  // The owner's two pages.
  'POST /api/owner/sign-out': { reply: Done }
  'GET /panel/data': { reply: PanelData }
  'GET /panel/client-diag': { reply: ClientDiagReply }
  'POST /panel/diag-request': { reply: Done }
  'GET /api/lib/data': { reply: LibPanelData }
  /** The music folder is really empty. */
  'POST /api/lib/empty': { body: object; reply: Done }
  'POST /api/lib/acl': { body: Acl; reply: Done }
  'POST /api/lib/rename': { body: { id: string; name: string }; reply: Done }
  'GET /api/lib/lyric': { reply: LibLyricReply }
  'POST /api/lib/lyric': { body: LibLyricSave; reply: Done }
  'POST /api/lib/spec': { body: { id: string; action: 'rebuild' | 'delete' }; reply: Done }
  'POST /api/online/delete': { body: { id: string }; reply: Done }
  'GET /api/pair/state': { reply: PairState }
  'POST /api/pair/login': { body: { name: string; password: string; official: string }; reply: PairState }
  'POST /api/pair/refresh': { body: object; reply: PairState }
  'POST /api/pair/reset': { body: object; reply: PairState }
  'POST /api/pair/logout': { body: object; reply: PairState }

  // Live broadcasts: the service on a port of its own, and the relay.
  'GET /api/ping': { reply: { zv: string } }
  'GET /api/status': { reply: RenderServiceStatus }
  'GET /api/tvstat': { reply: TvStat }
  'GET /api/live': { reply: LiveNow }
  'POST /api/mode': { body: LiveModeRequest; reply: { ok: boolean } }
  'GET /live/api/relay': { reply: RelayStatus }
}
