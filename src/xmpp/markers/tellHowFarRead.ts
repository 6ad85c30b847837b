import { bareJid, conversationKey } from '@/core/jid'
import { isRoom } from '@/core/session/contact'
import { findContact } from '@/core/session/contactList'
import { assignedId } from '@/core/session/sameMessage'
import { useSession } from '@/core/session/sessionStore'
import { publishDisplayedMds } from '@/xmpp/markers/displayedSync'
import { markChatDisplayed } from '@/xmpp/markers/receiptsAndMarkers'

/** Tells the others and the user's own devices how far a chat is read. */
export function tellHowFarRead(chat: string): void {
  const { jid, conn, contacts, messages } = useSession.getState()
  const newest = messages[conversationKey(jid ?? '', chat)]?.findLast(({ mine, omemoError }) => !mine && !omemoError)
  if (conn !== 'online' || !newest) return
  const contact = findContact(contacts, chat)
  const group = isRoom(contact)
  if (group && !contact?.mucJoined) return // a room accepts nothing from outside
  const archivedBy = group ? bareJid(chat) : bareJid(jid)
  const stanzaId = assignedId(newest, archivedBy)
  void markChatDisplayed(chat, [(group && stanzaId) || newest.id], { group })
  if (stanzaId) void publishDisplayedMds(chat, stanzaId, { group })
}
