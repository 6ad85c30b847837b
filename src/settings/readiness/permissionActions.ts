import { callAudioPlugin } from '@/calls/sound/nativeCallAudio'
import { requestIgnoreBatteryOptimization } from '@/settings/android/keepAlive'
import { beginNotifications } from '@/settings/android/phoneDuties'
import { initPush } from '@/settings/push/initPush'
import { notificationsPlugin, type PermissionReport, type PermissionRow } from '@/settings/readiness/permissionReport'
import { asks, permissionGuidance } from '@/settings/readiness/permissionTexts'

const SETTINGS_ONLY = 'Системный запрос недоступен. Откройте «Настройки приложения» и проверьте разрешения вручную.'

export async function openAppSettings(): Promise<void> {
  await callAudioPlugin()?.openAppSettings()
}

async function allowNotifications(): Promise<void> {
  if ((await notificationsPlugin()?.requestPermissions())?.display === 'granted') void beginNotifications()
}

/** Does what can be done for a permission; answers with what is left to the user. May fail. */
export async function runPermissionAction({ platform }: PermissionReport, row: PermissionRow): Promise<string | null> {
  const { key } = row
  if (platform !== 'android') {
    if (key !== 'notifications' || !asks(row) || typeof Notification === 'undefined')
      return permissionGuidance(platform, key)
    if ((await Notification.requestPermission()) === 'granted') void initPush()
    return null
  }
  if (key === 'battery') await requestIgnoreBatteryOptimization()
  else if (!asks(row)) await openAppSettings()
  else if (key === 'notifications') await allowNotifications()
  else {
    const answer = await callAudioPlugin()?.requestCallPermissions({ video: key === 'camera' })
    if (answer?.needsSettings === true) return SETTINGS_ONLY
  }
  return null
}
