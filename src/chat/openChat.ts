import { closeChatSearch, patchChatScreen, useChatScreen } from '@/chat/chatScreenStore'
import { rememberUnreadAnchor } from '@/chat/text/unreadAnchors'
import { writeOn } from '@/chat/text/chatEvents'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { bareJid, sameBareJid } from '@/core/jid'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { noteStanding } from '@/core/session/standing'

/** A found message: its chat and its `messageIdentity`. */
export interface MessageHit {
  jid: string
  messageKey: string
}

let requests = 0

/** Before something slow opens a chat. The answer tells whether he has turned to another one meanwhile, and writes there. */
export function watchForOtherChat(): () => boolean {
  const { activeJid } = useSession.getState()
  return () => useSession.getState().activeJid !== activeJid
}

/** Makes a chat the open one, at a found message or where reading stopped. False when a hit's chat is gone. */
export function openChat(jid: string, hit?: MessageHit): boolean {
  const { jid: account, activeJid, contacts, setActive } = useSession.getState()
  const peer = bareJid(jid)
  const contact = findContact(contacts, peer)
  if (hit) {
    if (!account || !contact) return false
    closeChatSearch()
    const searchTarget = { account: bareJid(account), peer, messageKey: hit.messageKey, requestId: ++requests }
    patchChatScreen({ searchTarget, membersOpen: false })
    if (contact.unread) noteStanding(peer, () => undefined) // he came for that text, not for the news
  } else {
    // Who was sought is found: a list that stays narrowed would hide whoever writes now. After a message one may want the next.
    const { listQuery } = useChatScreen.getState()
    const { isArchived, patch } = useChatPrefs.getState()
    if ((contact?.unread || listQuery.trim()) && isArchived(peer)) patch(peer, { openedFromList: true })
    patchChatScreen({ searchTarget: null, listQuery: '' })
    rememberUnreadAnchor(peer, contact?.unread ?? 0)
  }
  if (sameBareJid(activeJid, jid)) writeOn() // any other chat's field takes the focus as it comes
  setActive(jid)
  return true
}
