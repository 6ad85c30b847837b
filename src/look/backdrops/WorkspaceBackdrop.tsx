import { useEffect, useState } from 'react'
import { useSettings } from '@/core/settings/settingsStore'
import { SpaceBackdrop } from '@/look/backdrops/SpaceBackdrop'

const SETTLED_MS = 200

/** Each colour begins the sky anew, so it waits until a drag rests. */
function useSettled(colour: string): string {
  const [settled, settle] = useState(colour)
  useEffect(() => {
    const timer = setTimeout(() => settle(colour), SETTLED_MS)
    return () => clearTimeout(timer)
  }, [colour])
  return settled
}

/** The sky that the user chose, behind the main screen. */
export function WorkspaceBackdrop() {
  const backdrop = useSettings(({ look }) => look.backdrop)
  const tint = useSettled(useSettings(({ look }) => look.palettes[look.selected].primary))
  const motion = useSettings((settings) => settings.motion)
  if (backdrop === 'plain') return null
  const density = motion === 'light' ? 0.5 : 0.85
  return <SpaceBackdrop key={motion} workspace mode={backdrop} density={density} tint={tint} />
}
