import { onAnnounced } from '@/core/appBus'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { passportOwner } from '@/passport/binding/accountRecords'
import { getPassportToken, passportTokenReady } from '@/passport/binding/passportToken'
import { getTelegramBindRequest, type TelegramBindRequest } from '@/passport/binding/telegramRecords'

/** What an answer of the relay is good for: with any of it changed, the answer is dropped. */
export interface PassportContext {
  owner: string | null
  relay: string
  token: string
  request: TelegramBindRequest | null
}

export const passportContext = (): PassportContext => ({
  owner: passportOwner(),
  relay: useSettings.getState().passportRelayUrl,
  token: getPassportToken(),
  request: getTelegramBindRequest(),
})

export const samePassportContext = (a: PassportContext, b: PassportContext): boolean =>
  a.owner === b.owner &&
  a.relay === b.relay &&
  a.token === b.token &&
  a.request?.code === b.request?.code &&
  a.request?.at === b.request?.at

/** Calls back when any of it may have changed, in this window or another. */
export function subscribePassportContext(callback: () => void): () => void {
  // Another window's token is told of once this one can read it.
  const tellOnceReady = async () => {
    await passportTokenReady()
    callback()
  }
  const onStorage = ({ key }: StorageEvent) => {
    if (key === null || key.startsWith('tremzor.passport.')) void tellOnceReady()
  }
  window.addEventListener('storage', onStorage)
  const undo = [
    useSession.subscribe((now, before) => now.jid !== before.jid && callback()),
    useSettings.subscribe((now, before) => now.passportRelayUrl !== before.passportRelayUrl && callback()),
    onAnnounced('tremzor-passport-context', callback),
    onAnnounced('tremzor-passport-snapshot', callback),
    () => window.removeEventListener('storage', onStorage),
  ]
  return () => {
    for (const stop of undo) stop()
  }
}
