import { useSettings } from '@/core/settings/settingsStore'
import { SpaceBackdrop } from '@/look/backdrops/SpaceBackdrop'

/** The sky that the user chose, behind the main screen. */
export function WorkspaceBackdrop() {
  const backdrop = useSettings(({ look }) => look.backdrop)
  const tint = useSettings(({ look }) => look.palettes[look.selected].primary)
  const motion = useSettings((settings) => settings.motion)
  if (backdrop === 'plain') return null
  const density = motion === 'light' ? 0.5 : 0.85
  return <SpaceBackdrop key={motion} workspace mode={backdrop} density={density} tint={tint} />
}
