import { useEffect } from 'react'
import { isInCall } from '@/calls/engineDoor'
import { isInRoomVoice } from '@/cabinmedia/meshDoor'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { isPageHeld } from '@/core/pageHolds'
import { type BridgeResult, platformBridge, type UpdateState } from '@/core/platform/bridgeTypes'
import { getDeskState } from '@/link/desk/deskState'
import { useTransferStore } from '@/media/transfer/transferStore'
import { downloadedText } from '@/settings/status/statusTexts'
import { useStatusStore } from '@/settings/status/statusStore'

const COUNTDOWN_S = 5

/** The user asked for the download himself: the installation follows by itself. */
let installAfterDownload = false
/** Views that show the countdown. Without one nobody could stop it. */
let hosts = 0
let timer: ReturnType<typeof setInterval> | undefined

export function installOnceDownloaded(wanted: boolean): void {
  installAfterDownload = wanted
}

const isFileMoving = () =>
  Array.from(useTransferStore.getState().transfers.values()).some(({ status }) => status === 'transferring')

/** A new version would end the call. */
export const isCallBusy = (): boolean => isInCall() || isInRoomVoice()

/** Whoever didn't press right now would also lose a recording, a session of Link, or a file on its way to a device. */
export const isPageBusy = (): boolean => isCallBusy() || isPageHeld() || isFileMoving() || getDeskState().role !== ''

/** The one way to an installation. During a call nothing happens, and all stays as it is. Answers whether it begins. */
async function install(): Promise<boolean> {
  const bridge = platformBridge()
  if (isCallBusy() || !bridge?.updateInstall) return false
  const before = useStatusStore.getState().update
  try {
    const answer = (await bridge.updateInstall()) as BridgeResult | undefined
    if (answer?.ok !== false) return true
    log.warn('app', 'update install refused', answer.error)
  } catch (error) {
    log.warn('app', 'update install failed', error)
  }
  const { update } = useStatusStore.getState()
  const saysWhy = update !== before && update.status === 'error'
  if (!saysWhy) showToast('Обновление не установилось')
  return false
}

function stopInstallCountdown(): void {
  clearInterval(timer)
  timer = undefined
  if (useStatusStore.getState().countdown !== null) useStatusStore.getState().setCountdown(null)
}

function startInstallCountdown(): void {
  stopInstallCountdown()
  useStatusStore.getState().setCountdown(COUNTDOWN_S)
  timer = setInterval(() => {
    const { countdown, setCountdown } = useStatusStore.getState()
    if (countdown === null || isPageBusy() || hosts === 0) return stopInstallCountdown()
    if (countdown > 1) return setCountdown(countdown - 1)
    stopInstallCountdown()
    void install()
  }, 1000)
}

/** Every state that the shell's updater reports by itself comes in here. */
export function onBridgeUpdateState(state: UpdateState): void {
  useStatusStore.getState().setUpdate(state)
  if (state.status !== 'error' && state.status !== 'ready') return
  const due = installAfterDownload && state.status === 'ready'
  installAfterDownload = false
  if (due && !isPageBusy() && hosts > 0) startInstallCountdown()
}

/** The user pressed "install". Answers whether it begins. */
export async function installUpdateNow(): Promise<boolean> {
  stopInstallCountdown()
  const { update, readyVer } = useStatusStore.getState()
  if (!isCallBusy()) return install()
  showToast(downloadedText(readyVer ?? update.version ?? ''))
  return false
}

export const cancelUpdateCountdown = stopInstallCountdown

/** For a view that shows the countdown: it runs only while there is one. */
export function useUpdateCountdownHost(): void {
  useEffect(() => {
    hosts++
    return () => {
      hosts = Math.max(0, hosts - 1)
      if (hosts === 0) stopInstallCountdown()
    }
  }, [])
}
