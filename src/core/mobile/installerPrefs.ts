import { log } from '@/core/log/logger'
import { platformBridge } from '@/core/platform/bridgeTypes'
import type { Settings } from '@/core/settings/defaults'
import { useSettings } from '@/core/settings/settingsStore'
import { writeItem } from '@/core/storedItem'
import { MOTION_MODES, type PaletteId } from '@/core/theme/palettes'

/** The looks that the installer offers, with the palette behind each. */
const PALETTES = new Map<unknown, PaletteId>([
  ['gold', 'gold'],
  ['pastel', 'gold'],
  ['metal', 'metal'],
  ['magic', 'magic'],
])

/** Applies what the user chose in the desktop installer. The shell hands it out once. */
export async function applyInstallerPrefs(): Promise<void> {
  const bridge = platformBridge()
  if (!bridge?.takeInstallerPrefs) return
  const prefs = await bridge.takeInstallerPrefs().catch(() => null)
  if (!prefs) return
  const { look: current, patch } = useSettings.getState()
  const changes: Partial<Settings> = {}
  const selected = PALETTES.get(prefs.look)
  if (selected) changes.look = { ...current, selected }
  const motion = MOTION_MODES.find(({ id }) => id === prefs.motion)?.id
  if (motion) changes.motion = motion
  if (typeof prefs.openAtLogin === 'boolean') changes.openAtLogin = prefs.openAtLogin
  if (typeof prefs.closeToTray === 'boolean') {
    changes.closeToTray = prefs.closeToTray
    void bridge.setCloseToTray?.(prefs.closeToTray)
  }
  patch(changes)
  // The agreement was given in the installer; this is only a note of it.
  if (typeof prefs.agreement === 'string' && prefs.agreement) writeItem('tremzor.agreement', prefs.agreement)
  log.info('app', 'настройки из установщика применены', prefs)
}
