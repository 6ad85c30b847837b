import { cabinSession } from '@/cabins/ports'
import { sameBareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { isPageCovered } from '@/look/overlay/overlayStack'

/** Whether the cabin is still the open one of that account. */
export const isOpenCabin = (account: string, room: string): boolean =>
  sameBareJid(useSession.getState().jid, account) && sameBareJid(cabinSession.snapshot().room, room)

/** Whether the user can see the element: nothing lies over it. */
export function isInSight(element: Element | null): boolean {
  if (!element?.isConnected || document.visibilityState !== 'visible' || element.getClientRects().length === 0)
    return false
  const { fullscreenElement } = document
  if (fullscreenElement && !fullscreenElement.contains(element)) return false
  return !useSettings.getState().open && !isPageCovered()
}
