import { ensureAndroidMicPermission, inspectAndroidCallPermissions } from '@/calls/sound/nativeCallAudio'
import { CALL_SOUNDS } from '@/core/notify/soundTables'
import { isNativeAndroid } from '@/core/platform/nativeRuntime'
import { useSettings } from '@/core/settings/settingsStore'
import { readItem, writeItem } from '@/core/storedItem'
import { areNotificationsAllowed, initLocalNotifications } from '@/settings/android/chatNotifications'
import {
  getBatteryOptimizationState,
  isOverLockscreen,
  requestIgnoreBatteryOptimization,
  setAndroidCallSound,
} from '@/settings/android/keepAlive'
import { initPush } from '@/settings/push/initPush'

const ASKED_KEY = 'tc_asked_battery'

/** Once on each device, and never again when that can't be noted. */
async function askForBattery(): Promise<void> {
  if ((await getBatteryOptimizationState()) !== false) return
  if (readItem(ASKED_KEY) || !writeItem(ASKED_KEY, '1')) return
  await requestIgnoreBatteryOptimization()
}

/** The user has allowed notifications after all: begins what gave up at the refusal. */
export async function beginNotifications(): Promise<void> {
  await initLocalNotifications({ granted: true })
  await initPush()
}

let returnsFollowed = false

/** Who refused may allow them in the system's settings. The app only sees that he comes back. */
function followReturns(): void {
  if (returnsFollowed) return
  returnsFollowed = true
  const look = async () => {
    if (document.visibilityState === 'hidden' || !(await areNotificationsAllowed())) return
    document.removeEventListener('visibilitychange', onReturn)
    await beginNotifications()
  }
  const onReturn = () => void look()
  document.addEventListener('visibilitychange', onReturn)
}

let microphoneAsked = false

/**
 * Else the system's question comes when the first call is answered, perhaps over a locked phone, where it can't show.
 * Only once in each run: for whoever has refused, asking opens the phone's settings.
 */
async function askForMicrophone(): Promise<void> {
  if (microphoneAsked || document.visibilityState !== 'visible' || (await isOverLockscreen())) return
  if ((await inspectAndroidCallPermissions()).microphone !== 'prompt') return
  microphoneAsked = true
  await ensureAndroidMicPermission()
}

/** What a device needs to be reached while it sleeps. One after the other: texts may be waiting too. */
export async function prepareForSleep(): Promise<void> {
  const { callSoundId } = useSettings.getState()
  await setAndroidCallSound((CALL_SOUNDS.find(({ id }) => id === callSoundId) ?? CALL_SOUNDS[0]).file)
  if (!(await initLocalNotifications()) && isNativeAndroid()) followReturns()
  await initPush()
  await askForMicrophone()
  await askForBattery()
}
