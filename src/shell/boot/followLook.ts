import { useSettings } from '@/core/settings/settingsStore'
import { applyLook } from '@/core/theme/applyLook'

/** Shows the chosen look now and after every change of it. */
export function followLook(): void {
  const root = document.documentElement
  const { look, motion } = useSettings.getState()
  applyLook(root, look, motion)
  useSettings.subscribe((now, before) => {
    if (now.look !== before.look || now.motion !== before.motion) applyLook(root, now.look, now.motion)
  })
}
