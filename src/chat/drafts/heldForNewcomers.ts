import type { ReplyDraft } from '@/chat/drafts/replyDraft'
import { perAccount, perAccountStore } from '@/core/account/perAccount'
import { bareJid, isCabinRoom } from '@/core/jid'
import { holdPage } from '@/core/pageHolds'
import { writerOf } from '@/core/session/chatMessage'
import { isRoom } from '@/core/session/contact'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { pendingRecipients } from '@/crypto/screens/recipientsReview'
import { loadRoomRecipients } from '@/crypto/trust/roomRecipients'
import { beginReview } from '@/xmpp/rooms/roomReview'

/** The groups in which something waits for the question about newcomers, each with what lets it go. */
export const heldForNewcomers = perAccountStore<Record<string, () => void>>(() => ({}))

/** By group: the people whom the user was shown since he came there. Whoever puts them off isn't asked with each text. */
const shown = perAccount(() => new Map<string, readonly string[]>())

/** From now on the list of these people holds what waits. */
export function noteShown(room: string, people: readonly string[]): void {
  shown().set(bareJid(room), people)
  letGo(room)
}

/** Whoever comes back to the group may be asked anew. */
export const forgetShown = (room: string): void => void shown().delete(bareJid(room))

export const letGo = (room: string): void => heldForNewcomers.getState()[bareJid(room)]?.()

/**
 * Whoever has come into a group since awaits what the user sends there next: it waits for the question about him, which
 * comes once. In a cabin that is asked beside the voice.
 */
export function holdForNewcomers(chat: string, to?: ReplyDraft): void {
  const [account, room] = [bareJid(useSession.getState().jid), bareJid(chat)]
  const contact = contactOf(room)
  if (!isRoom(contact) || !contact?.mucJoined || isCabinRoom(room) || room in heldForNewcomers.getState()) return
  if (loadRoomRecipients(account, room).every((jid) => jid === account)) return // nobody reads, and the queue says so
  const known = shown().get(room) ?? []
  const newcomers = pendingRecipients(account, room).filter((jid) => !known.includes(jid))
  if (to ? !newcomers.includes(writerOf(to) ?? '') : newcomers.length === 0) return
  const letPageGo = holdPage() // whoever closes it now would say nothing to anybody
  const forget = () => {
    letPageGo()
    heldForNewcomers.setState((held) => Object.fromEntries(Object.entries(held).filter(([key]) => key !== room)), true)
  }
  heldForNewcomers.setState({ [room]: beginReview(room, Infinity, forget) })
}
