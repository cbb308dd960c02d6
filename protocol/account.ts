/** What every refusal looks like. `error` is short and shown to the user as it comes. */
export interface Refusal {
  ok: false
  error: string
  /** Sent with status 401: the page opens its login panel. */
  needLogin?: boolean
}

/** POST /api/account/login and /api/account/register. */
export interface Credentials {
  /** 3 to 24 characters. */
  name: string
  /** 6 to 64 characters. */
  password: string
}

/** POST /api/account/passwd. */
export interface PasswordChange {
  old: string
  new: string
}

/** Reply of login, register and passwd: a token that comes along replaces the stored one. */
export interface AuthReply {
  ok: boolean
  token?: string
  error?: string
}

interface AccountUser {
  name: string
  /** Bytes of uploads to the skin market, bytes allowed, number of uploads. */
  skinUsed: number
  skinQuota: number
  skinCount: number
}

/** GET /api/account/me. `ok` not true logs the device out. */
export interface AccountReply {
  ok: boolean
  user?: AccountUser
  error?: string
}

/** POST /api/pair/resolve with `{code}`, six digits. */
export interface PairResolveReply {
  ok: boolean
  /** The library's present address. */
  url?: string
  error?: string
  needLogin?: boolean
}

/** What a library server tells its owner about its pairing code: GET /api/pair/state, and the reply of POST
 *  /api/pair/login, refresh, reset and logout. */
export interface PairState {
  ok: true
  /** Bound to an account of the account service at `official`. */
  loggedIn: boolean
  official: string
  /** Six digits, once the service has issued them. */
  code?: string
  /** The service no longer takes the stored token. */
  authFailed: boolean
  lastError: string
  account: string
  /** Last successful report, unix seconds; 0 for never. */
  lastBeat: number
  /** The address last reported. */
  url: string
}

/** POST /api/pair/report: a bound library tells the account service where it is. */
export interface PairReport {
  /** The library's own id, made at its first start. */
  library: string
  url: string
  /** Ends the present code and asks for a new one. */
  reset?: boolean
  /** Ends the code for good. */
  end?: boolean
}

export interface PairReportReply {
  ok: boolean
  code?: string
  error?: string
}

/** POST /api/pair/permit: a bound library asks whether the account was lately in use at a client's address. */
export interface PairPermit {
  name: string
  address: string
}
