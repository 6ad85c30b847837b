import { CALL_SOUNDS } from '@/core/notify/soundTables'
import { useSettings } from '@/core/settings/settingsStore'
import { initLocalNotifications } from '@/settings/android/chatNotifications'
import {
  ensureAndroidKeepAlive,
  getBatteryOptimizationState,
  requestIgnoreBatteryOptimization,
  setAndroidCallSound,
} from '@/settings/android/keepAlive'
import { initPush } from '@/settings/push/initPush'

const ASKED_KEY = 'tc_asked_battery'

/** Once on each device, and never again when that can't be noted. */
async function askForBattery(): Promise<void> {
  if ((await getBatteryOptimizationState()) !== false) return
  try {
    if (localStorage.getItem(ASKED_KEY)) return
    localStorage.setItem(ASKED_KEY, '1')
  } catch {
    return
  }
  await requestIgnoreBatteryOptimization()
}

/** What a device needs to be reached while it sleeps. One after the other: texts may be waiting too. */
export async function prepareForSleep(): Promise<void> {
  await ensureAndroidKeepAlive()
  const { callSoundId } = useSettings.getState()
  await setAndroidCallSound((CALL_SOUNDS.find(({ id }) => id === callSoundId) ?? CALL_SOUNDS[0]).file)
  await initLocalNotifications()
  await initPush()
  await askForBattery()
}
