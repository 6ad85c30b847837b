import { useEffect, useSyncExternalStore } from 'react'
import { assistantListenBlock } from '@/assistant/listenBlock'
import { assistantPanelStore } from '@/assistant/panel/panelStore'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { useSettings } from '@/core/settings/settingsStore'
import { reducedMotion } from '@/look/canvas/motion'

function onMotionPreference(listener: () => void): () => void {
  const query = reducedMotion()
  query.addEventListener('change', listener)
  return () => query.removeEventListener('change', listener)
}

/** Keeps the shell's figure on the desktop like the assistant here, and listens to what the user does with it. */
export function useDesktopCompanion(busy: boolean): void {
  const { desktopEnabled: enabled, desktopCorner: corner } = useSettings((settings) => settings.tre)
  const { primary, secondary } = useSettings(({ look }) => look.palettes[look.selected])
  const still = useSettings(({ motion }) => motion !== 'full')
  const prefersStill = useSyncExternalStore(onMotionPreference, () => reducedMotion().matches)
  const isStill = still || prefersStill
  useEffect(() => {
    const companion = { enabled, corner, reducedMotion: isStill, busy, colors: { primary, secondary } }
    void (async () => platformBridge()?.treDesktopSet?.(companion))().catch(() => {}) // it is only company
  }, [enabled, corner, isStill, busy, primary, secondary])

  useEffect(() => {
    const bridge = platformBridge()
    const undo = [
      bridge?.onTreDesktopOpen?.(() => {
        if (!assistantListenBlock.getState().blocked) assistantPanelStore.getState().show('ask')
      }),
      bridge?.onTreDesktopEnabled?.((desktopEnabled) => {
        const { tre, patch } = useSettings.getState()
        if (tre.desktopEnabled !== desktopEnabled) patch({ tre: { ...tre, desktopEnabled } })
      }),
    ]
    return () => {
      for (const stop of undo) stop?.()
    }
  }, [])
}
