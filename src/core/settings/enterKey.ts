import { typesOnScreen } from '@/core/platform/detect'
import { useSettings } from '@/core/settings/settingsStore'

/**
 * What decides whether Enter sends. A phone's keyboard has no Shift+Enter, so it has a choice of its own: the common one
 * was stored as "yes" for everybody, chosen or not.
 */
export const enterSetting = () => (typesOnScreen() ? 'enterSendsOnPhone' : 'enterToSend')

/** Whether the key that was pressed in a text being written sends it. */
export function isSendKey({ key, shiftKey, ctrlKey, metaKey, isComposing }: KeyboardEvent): boolean {
  return key === 'Enter' && !shiftKey && !isComposing && (useSettings.getState()[enterSetting()] || ctrlKey || metaKey)
}
