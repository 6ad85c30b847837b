import { bareJid } from '@/core/jid'
import { CallSignalSecurityError } from '@/core/protocol/elementTree'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'
import { isCallJid } from '@/calls/sealing/callParties'

/** What a device understands; "cabin-keys" also hands out its keys in cabins. */
export type CallSupport = true | 'cabin-keys'

/** What encryption remembers for one account. A sign-out doesn't end it: old signals mustn't pass as new ones then. */
interface CallMemory {
  account: string
  /** By full JID; only what was confirmed. */
  supported: Map<string, CallSupport>
  discovery: Map<string, Promise<CallSupport | false>>
  /** Sender and nonce of accepted signals, with their time. */
  seen: Map<string, number>
}

const emptyMemory = (account: string): CallMemory => ({
  account,
  supported: new Map(),
  discovery: new Map(),
  seen: new Map(),
})

let memory = emptyMemory('')

/** Our full JID with what belongs to its account. Refuses without a session. */
export function callSession(): { local: string; memory: CallMemory } {
  const local = getLocalJid()
  if (!isCallJid(local)) throw new CallSignalSecurityError('Нет защищённого сеанса звонка')
  if (bareJid(local) !== memory.account) memory = emptyMemory(bareJid(local))
  return { local, memory }
}
