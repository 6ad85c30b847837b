import { useSyncExternalStore } from 'react'
import { passportContext, subscribePassportContext } from '@/passport/binding/passportContext'
import { getPassportToken, isTokenOpening } from '@/passport/binding/passportToken'
import { useRelayConfigured } from '@/passport/binding/relayAddress'
import { getTelegramHandle } from '@/passport/binding/telegramRecords'

/** A handle whose token the relay took back binds nobody any more. */
const boundHandle = (withRelay: boolean): string =>
  withRelay && !getPassportToken() && !isTokenOpening() && passportContext().owner ? '' : getTelegramHandle()

/** The Telegram account that is tied to this one; empty without any. */
export function useBoundHandle(): string {
  const withRelay = useRelayConfigured()
  return useSyncExternalStore(subscribePassportContext, () => boundHandle(withRelay))
}
