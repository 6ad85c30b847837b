import { useSettings } from '@/core/settings/settingsStore'

export function openEncryptionSettings(): void {
  const { setSection, setOpen } = useSettings.getState()
  setSection('encryption')
  setOpen(true)
}
