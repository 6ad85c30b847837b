import { showAllChats } from '@/chat/chatScreenStore'
import { type MessageHit, openChat as openInChats } from '@/chat/openChat'
import { isCompactDesktopWindow } from '@/core/platform/detect'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { useLinkAside } from '@/link/session/linkAside'
import { closeGeoMap } from '@/media/location/geoLink'
import { closeDomvaraMap } from '@/media/map/peopleMap'
import { useShell } from '@/shell/main/shellStore'

/** Opens a chat, at a found message or where reading stopped. */
export function openChat(jid: string, hit?: MessageHit): void {
  if (openInChats(jid, hit)) useShell.setState({ screen: 'chats' })
}

/** The chat of a pressed notification: what lies over the chats makes way. */
export function showNotifiedChat(jid: string): void {
  useSettings.getState().setOpen(false)
  closeDomvaraMap()
  closeGeoMap()
  useLinkAside.setState({ isAside: true })
  openChat(jid)
}

/** Back to the list. In a small window the list comes in place of the chat, ready to search. */
export function closeChat(): void {
  useSession.getState().setActive(null)
  if (!isCompactDesktopWindow()) return
  requestAnimationFrame(() =>
    document.querySelector<HTMLElement>('.chat-list input[type="search"]')?.focus({ preventScroll: true }),
  )
}

/** The chats button: shows the list, which may be hidden, behind a chat or cut short by a search. */
export function showChats(): void {
  showAllChats()
  useShell.setState({ screen: 'chats' })
  if (isCompactDesktopWindow()) closeChat()
  else useShell.setState({ chatsHidden: false })
}
