import { assistantListenBlock } from '@/assistant/listenBlock'
import { insertAssistantDraft } from '@/chat/drafts/assistantHandoff'
import { clearOpenScreenIntent } from '@/chat/drafts/openScreenIntent'
import { onAnnounced } from '@/core/appBus'
import { bareJid, sameBareJid } from '@/core/jid'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { isDialogOpen, isSearchShortcut } from '@/core/window/shortcuts'
import { openChat, showNotifiedChat } from '@/shell/main/chatNavigation'
import { isServiceId } from '@/core/screens'
import { goTo, openRooms, showScreen, toggleChats, toggleRail, useShell } from '@/shell/main/shellStore'

/** The user is asked for a text: nobody may take the screen away. */
const isBlocked = () => assistantListenBlock.getState().blocked

const PLAIN_SCREENS = ['chats', 'passport', 'services', 'rooms'] as const

function openNamedScreen(name: string): void {
  if (!useSession.getState().jid) return // a guest's own window takes it
  const screen = isServiceId(name) ? name : PLAIN_SCREENS.find((known) => known === name)
  if (screen && !isBlocked()) showScreen(screen)
}

function hideRooms(): void {
  if (useShell.getState().screen === 'rooms') showScreen('chats')
}

function canOpenServices(): boolean {
  if (!useSession.getState().jid || isBlocked() || useSettings.getState().open) return false
  return !isDialogOpen()
}

function onKeyDown(event: KeyboardEvent): void {
  if (event.defaultPrevented || !isSearchShortcut(event) || !canOpenServices()) return
  event.preventDefault()
  goTo('services')
}

/** Lets the rest of the program steer the main window. */
export function listenToShellEvents(): void {
  assistantListenBlock.subscribe(({ blocked }) => blocked && clearOpenScreenIntent())
  onAnnounced('tremzor-open-screen', openNamedScreen)
  onAnnounced('tremzor-open-rooms', openRooms)
  onAnnounced('tremzor-hide-rooms', hideRooms)
  onAnnounced('tremzor-toggle-rail', toggleRail)
  onAnnounced('tremzor-toggle-chats', toggleChats)
  onAnnounced('tremzor-tre-open-chat', (request) => {
    const { jid: account, contacts } = useSession.getState()
    const { jid, owner } = request
    if (isBlocked() || !jid || !sameBareJid(owner, account)) return
    const known = 'text' in request ? insertAssistantDraft(request) : contacts.some((contact) => contact.jid === jid)
    if (known || (!('text' in request) && jid === bareJid(owner))) openChat(jid)
  })
  window.addEventListener('keydown', onKeyDown)
}

/**
 * A click on a notification opens its chat, whatever is on screen. An old one may still lie there after a sign-out:
 * the next account doesn't get the last one's people into its list.
 */
export function openNotifiedChats(): void {
  platformBridge()?.onNotifyClick?.(({ peerJid }) => {
    const { jid, contacts } = useSession.getState()
    if (peerJid && jid && findContact(contacts, peerJid)) showNotifiedChat(peerJid)
  })
}
