import type { Acl, AclMode } from '../protocol/panel'
import { isLocal, isLocalPage, isShell, shareOf } from './address'
import { type Call, type Loose, Refusal } from './http'
import { guesses } from './limits'
import type { Store } from './store'

const MODES: readonly AclMode[] = ['off', 'registered', 'allowlist']
const MOST_NAMES = 2000
const LONGEST_NAME = 100
/** Accounts differ by more than the size of their letters. */
const plain = (name: string) => name.normalize().toLowerCase()

interface Parts {
  store: Store
  /** Holds until the owner has saved a rule. */
  initial: AclMode
  /** Is there such an account? */
  knows: (name: string) => boolean | Promise<boolean>
  /** Why accounts can't be told apart from mere names, "" when they can. */
  unable: () => string
}

export type ReadingRule = ReturnType<typeof createReadingRule>

/** Who may see and hear the library. Nothing proves the name that a request gives. */
export function createReadingRule({ store, initial, knows, unable }: Parts) {
  let rule: Acl = JSON.parse(store.setting('acl') ?? 'null') ?? { mode: initial, allow: [] }
  let allowed = new Set(rule.allow.map(plain))
  /** As many as wrong passwords. A player with an old name asks hundreds of times with the same one. */
  const guess = guesses(30)

  async function allows(name: string) {
    if (rule.mode === 'off') return true
    if (name.length > LONGEST_NAME) return false
    return rule.mode === 'allowlist' ? allowed.has(plain(name)) : knows(name)
  }

  return {
    allows,
    get: () => rule,
    save({ mode, allow }: Loose<Acl>) {
      const wanted = MODES.find((known) => known === mode)
      if (!wanted) throw new Refusal(400, '没有这种放行模式')
      if (wanted === 'registered' && unable()) throw new Refusal(409, unable())
      const names = (Array.isArray(allow) ? allow : []).map((name) => String(name).trim()).filter(Boolean)
      if (names.length > MOST_NAMES || names.some(({ length }) => length > LONGEST_NAME))
        throw new Refusal(400, '白名单太长')
      const next = { mode: wanted, allow: [...new Set(names)] }
      store.set('acl', JSON.stringify(next))
      rule = next
      allowed = new Set(names.map(plain))
    },
    /** May the account that the request names read the library? */
    async reads({ req, path, query }: Call) {
      if (rule.mode === 'off') return true
      const name = query.get('acc')
      if (name !== null) return guess(shareOf(req), plain(name.slice(0, LONGEST_NAME)), () => allows(name))
      // Desktop programs look at the list to learn whether this is the library that they know.
      return isLocal(req) && path === '/api/online/list' && (isLocalPage(req) || isShell(req))
    },
  }
}
