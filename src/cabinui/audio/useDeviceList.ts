/*
 * Loads a device list at mount, on each 'devicechange' and when the caller refreshes. Overlapping
 * loads are told apart by a request generation, so only the newest may write its answer.
 */
import { useCallback, useEffect, useState } from 'react'
import { requestGeneration } from '@/core/requestGeneration'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'

/** Devices that the user can choose from, asked for again whenever one comes or goes. `load`: always the same function. */
export function useDeviceList<T>(load: () => Promise<readonly T[]>, failure: string) {
  const [request] = useState(requestGeneration)
  // Set once and kept until unmount; another account needs a new mount.
  const [owner] = useState(getLocalJid)
  const [devices, setDevices] = useState<readonly T[]>([])
  const [error, setError] = useState('')
  const [loading, setLoading] = useState(false)

  // An inline `load` would make this function new at each render, and the effect below would then
  // load again and again.
  const refresh = useCallback(async () => {
    const isNewest = request.begin()
    const isWanted = () => isNewest() && getLocalJid() === owner
    setLoading(true)
    try {
      const found = await load()
      if (!isWanted()) return
      setDevices(found)
      setError('')
    } catch {
      // The devices found earlier stay in the list beside the error.
      if (isWanted()) setError(failure)
    } finally {
      // Doesn't ask for the account, so `loading` ends even when the answer was dropped because of
      // it.
      if (isNewest()) setLoading(false)
    }
  }, [request, owner, load, failure])

  useEffect(() => {
    const again = () => void refresh()
    again()
    const media = navigator.mediaDevices as MediaDevices | undefined
    media?.addEventListener('devicechange', again)
    return () => {
      request.retire()
      media?.removeEventListener('devicechange', again)
    }
  }, [refresh, request])
  return { owner, devices, error, loading, refresh }
}
