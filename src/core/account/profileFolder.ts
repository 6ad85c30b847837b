import { log } from '@/core/log/logger'
import { type PlatformBridge, platformBridge } from '@/core/platform/bridgeTypes'

type ProfileBridge = PlatformBridge & Required<Pick<PlatformBridge, 'profileLoad'>>

/** The bridge, when its shell keeps a profile folder: only the desktop does. */
export function profileBridge(): ProfileBridge | undefined {
  const bridge = platformBridge()
  return bridge?.profileLoad && (bridge as ProfileBridge)
}

/** Writes the copy of the settings beside the account. Never fails its caller. */
export async function saveSettingsToDisk(settings: Record<string, unknown>): Promise<void> {
  const bridge = profileBridge()
  if (!bridge?.profileSaveSettings) return
  try {
    log.debug('settings', 'settings synced to disk', await bridge.profileSaveSettings(settings))
  } catch (error) {
    log.warn('settings', 'settings disk sync failed', error)
  }
}

export function openProfileFolder(): void {
  void profileBridge()?.profileOpenFolder?.()
}
