import { answerWithin } from '@/core/answerWithin'
import { errorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { installOnceDownloaded } from '@/settings/status/installCountdown'
import { connectionStatusNow, useStatusStore } from '@/settings/status/statusStore'
import { readUpdateState } from '@/settings/status/updateView'
import { applyWebUpdate, checkWebUpdate } from '@/settings/updates/webUpdate'

const CHECK_LIMIT_MS = 60_000

let downloadInFlight = false

/** Asks whether there is a newer version. Never fails. */
export async function checkForUpdates(): Promise<'available' | 'current' | 'failed'> {
  const { setUpdate, setWebUpdate } = useStatusStore.getState()
  if (__WEB_SHELL__) {
    const { ok, available } = await checkWebUpdate()
    if (!ok) return 'failed'
    setWebUpdate(available)
    return available ? 'available' : 'current'
  }
  const bridge = platformBridge()
  if (!bridge?.updateCheck || !bridge.updateGetState) return 'failed'
  const ok = await answerWithin(CHECK_LIMIT_MS, async () => (await bridge.updateCheck?.())?.ok, false)
  const state = readUpdateState(await answerWithin(CHECK_LIMIT_MS, () => bridge.updateGetState?.(), null))
  if (state) setUpdate(state) // not as news of the shell: a check never starts an installation
  if (!ok || !state) return 'failed'
  if (state.status === 'none') return 'current'
  return ['available', 'downloading', 'ready'].includes(state.status) ? 'available' : 'failed'
}

/** "Обновить": downloads the new version, which is then installed unless the user stops the countdown. */
export async function startUpdateDownload(): Promise<void> {
  if (connectionStatusNow().update?.web) return applyWebUpdate()
  const bridge = platformBridge()
  if (!bridge?.updateDownload || downloadInFlight) return
  downloadInFlight = true
  installOnceDownloaded(true)
  const failed = (error?: string) => {
    installOnceDownloaded(false)
    if (error) log.warn('app', 'update download failed', error)
  }
  try {
    const { ok, error } = await bridge.updateDownload()
    if (!ok) failed(error)
  } catch (error) {
    failed(errorText(error))
  } finally {
    downloadInFlight = false
  }
}
