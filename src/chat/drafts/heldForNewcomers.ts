import type { ReplyDraft } from '@/chat/drafts/replyDraft'
import { perAccount, perAccountStore } from '@/core/account/perAccount'
import { bareJid, isCabinRoom } from '@/core/jid'
import { writerOf } from '@/core/session/chatMessage'
import { isRoom } from '@/core/session/contact'
import { contactOf, personOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { pendingRecipients } from '@/crypto/screens/recipientsReview'
import { loadRoomRecipients } from '@/crypto/trust/roomRecipients'
import { beginReview } from '@/xmpp/rooms/roomReview'

/** The groups in which something waits for the question about newcomers, each with what lets it go. */
export const heldForNewcomers = perAccountStore<Record<string, () => void>>(() => ({}))

/** By group: about whom the user was asked since he came to it. */
const asked = perAccount(() => new Map<string, Set<string>>())

/** Whoever comes to the group anew may be asked anew. */
export const forgetAsked = (room: string): void => void asked().delete(bareJid(room))

export const letGo = (room: string): void => heldForNewcomers.getState()[bareJid(room)]?.()

/**
 * Whoever has spoken in a group since the user's last word awaits the next one, and so does a friend who has just come: it
 * waits for the question about them, which comes once. In a cabin that is asked beside the voice.
 */
export function holdForNewcomers(chat: string, answered: readonly ReplyDraft[], isSmiley = false): void {
  const [account, room] = [bareJid(useSession.getState().jid), bareJid(chat)]
  const contact = contactOf(room)
  if (!isRoom(contact) || !contact?.mucJoined || isCabinRoom(room)) return
  if (loadRoomRecipients(account, room).every((jid) => jid === account)) return // nobody reads, and the queue says so
  const known = asked().get(room) ?? new Set()
  const speakers = new Set(answered.map(writerOf))
  const awaiting = pendingRecipients(account, room).filter(
    (jid) => !known.has(jid) && (speakers.has(jid) || (!isSmiley && personOf(jid))),
  )
  if (awaiting.length === 0) return
  asked().set(room, new Set([...known, ...awaiting]))
  letGo(room)
  const forget = () =>
    heldForNewcomers.setState((held) => Object.fromEntries(Object.entries(held).filter(([key]) => key !== room)), true)
  heldForNewcomers.setState({ [room]: beginReview(room, Infinity, forget) })
}
