import { useEffect, useMemo, useReducer, useState } from 'react'
import { onAnnounced } from '@/core/appBus'
import { inOrderOf } from '@/core/inOrderOf'
import { sameBareJid } from '@/core/jid'
import { listContactDevices, type OwnDeviceRow } from '@/crypto/manager/deviceListing'
import { useCanReadLists } from '@/crypto/screens/readingGaps'
import { keysErrorText } from '@/xmpp/client/keysElsewhere'

interface Loaded {
  request: object
  peer: string
  devices?: OwnDeviceRow[]
  error?: string
}

/** A contact's devices. While they load anew, the last list stays. */
export function useContactDevices(account: string, peer: string) {
  const [round, reload] = useReducer((count: number) => count + 1, 0)
  const canRead = useCanReadLists()
  const request = useMemo(() => ({ account, peer, round, canRead }), [account, peer, round, canRead])
  const [loaded, setLoaded] = useState<Loaded>()

  useEffect(() => {
    let wanted = true
    const keep = ({ devices, error }: Pick<Loaded, 'devices' | 'error'>) =>
      wanted &&
      setLoaded((before) => ({
        request,
        peer,
        devices: devices && inOrderOf(before?.peer === peer ? before.devices : undefined, devices, 'deviceId'),
        error,
      }))
    listContactDevices(peer).then(
      (devices) => keep({ devices }),
      (error: unknown) => keep({ error: keysErrorText(error) }),
    )
    return () => {
      wanted = false
    }
  }, [peer, request])

  // Somebody who signs in for the first time gets keys while the user looks at an empty list.
  useEffect(
    () => onAnnounced('tremzor-omemo-device-list-changed', (changed) => sameBareJid(changed.peer, peer) && reload()),
    [peer],
  )

  const shown = loaded?.peer === peer ? loaded : undefined
  return { devices: shown?.devices, error: shown?.error, loading: loaded?.request !== request, reload }
}
