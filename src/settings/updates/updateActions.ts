import { answerWithin } from '@/core/answerWithin'
import { errorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import { type BridgeResult, platformBridge, shellHas, type UpdateState } from '@/core/platform/bridgeTypes'
import { installOnceDownloaded } from '@/settings/status/installCountdown'
import { connectionStatusNow, useStatusStore } from '@/settings/status/statusStore'
import { readUpdateState } from '@/settings/status/updateView'
import { applyWebUpdate, checkWebUpdate } from '@/settings/updates/webUpdate'

const CHECK_LIMIT_MS = 60_000

let downloadInFlight = false

interface UpdateAnswer {
  ok: boolean
  error?: string
  state: UpdateState | null
}

/** Has the shell look for a newer version. Never fails. */
export async function askForUpdate(): Promise<UpdateAnswer> {
  const bridge = platformBridge()
  if (!bridge?.updateCheck || !bridge.updateGetState) return { ok: false, state: null }
  const check = async (): Promise<BridgeResult> => (await bridge.updateCheck?.()) ?? { ok: false }
  const { ok, error } = await answerWithin(CHECK_LIMIT_MS, check, { ok: false })
  const state = readUpdateState(await answerWithin(CHECK_LIMIT_MS, () => bridge.updateGetState?.(), null))
  if (state) useStatusStore.getState().setUpdate(state) // not as its news: a check never starts an installation
  return { ok, error, state }
}

export async function checkForUpdates(): Promise<'available' | 'current' | 'failed'> {
  if (__WEB_SHELL__) {
    const { ok, available } = await checkWebUpdate()
    if (!ok) return 'failed'
    useStatusStore.getState().setWebUpdate(available)
    return available ? 'available' : 'current'
  }
  const { ok, state } = await askForUpdate()
  if (!ok || !state) return 'failed'
  if (state.status === 'none') return 'current'
  return ['available', 'downloading', 'ready'].includes(state.status) ? 'available' : 'failed'
}

/** Never fails, and runs once at a time: a second press is a success without a download of its own. */
export async function downloadUpdate(): Promise<BridgeResult> {
  const bridge = platformBridge()
  if (!bridge?.updateDownload) return { ok: false }
  if (downloadInFlight) return { ok: true }
  downloadInFlight = true
  try {
    return await bridge.updateDownload()
  } catch (error) {
    return { ok: false, error: errorText(error) }
  } finally {
    downloadInFlight = false
  }
}

/** "Обновить": downloads the new version, which is then installed unless the user stops the countdown. */
export async function startUpdateDownload(): Promise<void> {
  if (connectionStatusNow().update?.web) return applyWebUpdate()
  if (!shellHas('updateDownload') || downloadInFlight) return
  installOnceDownloaded(true)
  const { ok, error } = await downloadUpdate()
  if (ok) return
  installOnceDownloaded(false)
  if (error) log.warn('app', 'update download failed', error)
}
