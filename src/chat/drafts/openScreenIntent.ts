import { announce } from '@/core/appBus'
import { onAccountChange } from '@/core/ask/accountWatch'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { signal } from '@/core/signal'

/** What a screen shows when it opens for somebody else's call. */
interface OpenScreenIntent {
  kind: 'note' | 'cabin'
  id: string
  /** The account that it was made for; empty while nobody is signed in. */
  jid: string
}

const LIFETIME_MS = 15_000

let pending: { intent: OpenScreenIntent; stop: () => void } | undefined
/** Bare: the rest changes with each new connection. */
const currentAccount = () => bareJid(useSession.getState().jid)

const listeners = signal()

export function clearOpenScreenIntent(): void {
  pending?.stop()
  pending = undefined
}

/** Opens the notes or the cabins on one item. False when the intent isn't of the account that is signed in. */
export function requestOpenScreen(intent: OpenScreenIntent): boolean {
  const account = currentAccount()
  if (!intent.id || (intent.kind === 'cabin' && !intent.jid) || bareJid(intent.jid) !== account) return false
  clearOpenScreenIntent()
  const timer = setTimeout(clearOpenScreenIntent, LIFETIME_MS)
  const unwatch = onAccountChange(clearOpenScreenIntent)
  pending = {
    intent: { ...intent },
    stop() {
      clearTimeout(timer)
      unwatch()
    },
  }
  announce('tremzor-open-screen', intent.kind === 'note' ? 'zozazud' : 'rooms')
  listeners.tell()
  return true
}

/** The pending intent of that kind, once. */
export function takeOpenScreenIntent(kind: OpenScreenIntent['kind']): OpenScreenIntent | undefined {
  if (pending?.intent.kind !== kind) return undefined
  const { intent } = pending
  clearOpenScreenIntent()
  return bareJid(intent.jid) === currentAccount() ? intent : undefined
}

export const onOpenScreenIntent = listeners.subscribe
