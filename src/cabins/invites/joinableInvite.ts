/*
 * Weighs the message's own flags first, then its addresses, age, room and sender; a single failed
 * condition gives false.
 */
import { inviteFresh, isGroupCabinJid } from '@/cabins/invites/inviteEnvelope'
import { isInvitingContact } from '@/cabins/invites/inviteTrust'
import { bareJid, sameBareJid } from '@/core/jid'
import { serverNow } from '@/core/serverTime'
import type { ChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'

/** Whether the invitation in the chat may still be used to enter. */
export function canJoinCabinInvite(message: ChatMessage, account: string): boolean {
  const { cabinInvite, mine, retracted, omemoError, encrypted, authenticatedSender, from, to } = message
  if (!cabinInvite || mine || retracted || omemoError || !encrypted) return false
  const { jid, contacts } = useSession.getState()
  // The account must match both the message's recipient and the address signed in now, so an
  // invitation kept from before a switch of accounts no longer opens anything.
  return (
    authenticatedSender === bareJid(from) &&
    sameBareJid(to, account) &&
    sameBareJid(jid, account) &&
    inviteFresh(cabinInvite.issuedAt, serverNow()) &&
    isGroupCabinJid(cabinInvite.room) &&
    isInvitingContact(from, account, contacts)
  )
}
