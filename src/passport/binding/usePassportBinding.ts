import { useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react'
import { reportLocalError } from '@/core/log/errorJournal'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { passportOwner } from '@/passport/binding/accountRecords'
import {
  type PassportContext,
  passportContext,
  samePassportContext,
  subscribePassportContext,
} from '@/passport/binding/passportContext'
import { getSnapshot, type PassportSnapshot, saveSnapshot } from '@/passport/binding/passportSnapshot'
import { type BindingState, createPassportSync } from '@/passport/binding/passportSync'
import { forgetPassport } from '@/passport/binding/forgetPassport'
import { getPassportToken, passportTokenReady, savePassportSession } from '@/passport/binding/passportToken'
import { relayConfigured } from '@/passport/binding/relayAddress'
import { fetchSnapshot, pollBind } from '@/passport/binding/relayRequests'
import { cancelTelegramBind, setTelegramHandle } from '@/passport/binding/telegramRecords'

const REFRESH_MS = 600_000
const POLL_MS = 4000

interface Binding {
  state: BindingState
  note: string
}

const neutral = (): Binding => ({
  state: relayConfigured(useSettings.getState().passportRelayUrl) ? 'idle' : 'no-relay',
  note: '',
})

/** Follows the binding while the passport is open; `onBound` reads the records anew. */
export function usePassportBinding(onBound: () => void): Binding {
  const owner = useSession(() => passportOwner())
  const relay = useSettings(({ passportRelayUrl }) => passportRelayUrl)
  const [held, setHeld] = useState<Binding & { context: PassportContext }>(() => ({
    ...neutral(),
    context: passportContext(),
  }))
  const tellBound = useEffectEvent(onBound)

  useEffect(() => {
    if (!owner || !relayConfigured(relay)) return undefined
    let live = true
    const sync = createPassportSync({
      read: passportContext,
      subscribe: subscribePassportContext,
      configured: relayConfigured,
      async fetch(address, token, signal) {
        const snapshot = await fetchSnapshot(address, token, signal)
        if (snapshot === null && live && !signal.aborted && getPassportToken() === token)
          for (const area of ['passport', 'partner', 'vpn', 'shop'] as const) reportLocalError(area, 'sync')
        return snapshot
      },
      poll: pollBind,
      saveToken: savePassportSession,
      saveSnapshot,
      forget: forgetPassport,
      setHandle: setTelegramHandle,
      cancelBind: cancelTelegramBind,
      state(state, note) {
        if (!live) return
        if (state === 'offline') reportLocalError('passport', 'connection')
        const context = passportContext()
        // Each try tells its state: mostly the one before.
        setHeld((before) =>
          before.state === state && before.note === note && samePassportContext(before.context, context)
            ? before
            : { state, note, context },
        )
      },
      bound: () => live && tellBound(),
    })
    const unsubscribe = subscribePassportContext(() => {
      const context = passportContext()
      setHeld((before) => (samePassportContext(before.context, context) ? before : { ...neutral(), context }))
    })
    const refresh = () => void passportTokenReady().then(sync.refresh)
    void passportTokenReady().then(sync.refresh).then(sync.poll)
    const timers = [setInterval(refresh, REFRESH_MS), setInterval(() => void sync.poll(), POLL_MS)]
    return () => {
      live = false
      unsubscribe()
      sync.dispose()
      for (const timer of timers) clearInterval(timer)
    }
  }, [owner, relay])

  return samePassportContext(held.context, passportContext()) ? held : neutral()
}

function subscribe(callback: () => void): () => void {
  void passportTokenReady()
  return subscribePassportContext(callback)
}

/** What the bots know of the user who is signed in. */
export const usePassportSnapshot = (): PassportSnapshot | null => useSyncExternalStore(subscribe, getSnapshot)
