import type { Settings } from '@/core/settings/defaults'
import { useSettings } from '@/core/settings/settingsStore'
import { Switch } from '@/look/controls/Switch'

interface SettingSwitchProps {
  setting: { [Key in keyof Settings]: Settings[Key] extends boolean ? Key : never }[keyof Settings]
  label: string
  hint: string
  /** What else follows, once it is set. */
  onSwitch?: (on: boolean) => void
}

/** Switches one setting on and off. */
export function SettingSwitch({ setting, label, hint, onSwitch }: SettingSwitchProps) {
  const checked = useSettings((settings) => settings[setting])
  const change = (on: boolean) => {
    useSettings.getState().patch({ [setting]: on })
    onSwitch?.(on)
  }
  return <Switch label={label} hint={hint} checked={checked} onChange={change} />
}
