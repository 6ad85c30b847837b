import { useEffect, useMemo, useReducer, useState } from 'react'
import { onAnnounced } from '@/core/appBus'
import { inOrderOf } from '@/core/inOrderOf'
import { sameBareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { listOwnDevices } from '@/crypto/manager/deviceListing'
import { isReady } from '@/crypto/manager/readiness'
import { keysErrorText } from '@/xmpp/client/keysElsewhere'

type OwnDevices = Awaited<ReturnType<typeof listOwnDevices>>

/** Keys that load right after a sign-in are there a moment later. */
const READY_WAIT_MS = 400

/** This device and the account's others. While they load anew, the last list stays. */
export function useOwnDevices(account: string) {
  const conn = useSession((session) => session.conn)
  const trustMap = useSettings((settings) => settings.omemoDeviceTrust)
  const blindTrust = useSettings((settings) => settings.omemoBlindTrust)
  const [round, reload] = useReducer((count: number) => count + 1, 0)
  const request = useMemo(
    () => ({ account, conn, trustMap, blindTrust, round }),
    [account, conn, trustMap, blindTrust, round],
  )
  const [loaded, setLoaded] = useState<{ request: typeof request; devices?: OwnDevices; error?: string }>()

  useEffect(() => {
    if (!request.account) return
    let wanted = true
    const load = () =>
      listOwnDevices().then(
        ({ own, others }) =>
          wanted &&
          setLoaded((before) => {
            const shown = before?.request.account === request.account ? before.devices?.others : undefined
            return { request, devices: { own, others: inOrderOf(shown, others, 'deviceId') } }
          }),
        (error: unknown) => wanted && setLoaded({ request, error: keysErrorText(error) }),
      )
    const timer = setTimeout(() => void load(), isReady() ? 0 : READY_WAIT_MS)
    return () => {
      wanted = false
      clearTimeout(timer)
    }
  }, [request])

  // A device that signs in elsewhere, or comes back after it was taken off the list, shows at once.
  useEffect(
    () => onAnnounced('tremzor-omemo-device-list-changed', ({ peer }) => sameBareJid(peer, account) && reload()),
    [account],
  )

  const shown = loaded?.request.account === account ? loaded : undefined
  return {
    own: shown?.devices?.own ?? null,
    others: shown?.devices?.others ?? [],
    error: shown?.error,
    loading: account !== '' && loaded?.request !== request,
    reload,
  }
}
