import { perAccount } from '@/core/account/perAccount'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { bareJid, sameBareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import type { ChatMessage } from '@/core/session/chatMessage'
import { contactOf, isRoomJid } from '@/core/session/contactOf'
import { isUnsent } from '@/core/session/messageMerge'
import { useSession } from '@/core/session/sessionStore'
import type { ArchiveItem, ArchiveOwner } from '@/xmpp/archive/archiveQuery'
import { findArchived } from '@/xmpp/archive/isArchived'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'
import { messageStableId } from '@/xmpp/receiving/messageElement'
import { isWrittenHere } from '@/xmpp/sending/isWrittenHere'
import { sendChatMessage } from '@/xmpp/sending/sendText'
import { allowedPeople } from '@/xmpp/sending/roomReaders'

/*
 * A server that was set back to yesterday's backup has lost texts that it took, and so has an archive that keeps a week.
 * Whoever was away never gets them, and with the next text that he reads they count as read. They leave once more, under
 * the same id: whoever has one drops the copy.
 */

const DAY_MS = 24 * 60 * 60 * 1000

/** An archive that keeps nothing would have them leave with each connection. */
const sentAgain = perAccount(() => new Set<string>())

/** Written here, and taken by the server. The files of a lost day are gone. */
function mayLeaveAgain(message: ChatMessage): boolean {
  const { id, body, mediaKind = 'text' } = message
  if (!isWrittenHere(message) || isUnsent(message) || message.retracted || sentAgain().has(id)) return false
  if (!message.encrypted || message.cryptoProtocol) return false
  const isDeletedSoon = useTextOutbox.getState().changes[id]?.change.kind === 'retract'
  return !isDeletedSoon && mediaKind === 'text' && body !== '' && !message.callEvent
}

/** Whether a friend hasn't read it yet. */
function isAwaited(message: ChatMessage): boolean {
  const { to, ts, receipt } = message
  if (receipt === 'displayed' || isRoomJid(to) || !mayLeaveAgain(message)) return false
  const { peerReadUpToTs = 0 } = useChatPrefs.getState().get(to)
  // Programs that never tell what was read would get everything twice.
  return ts > peerReadUpToTs && (receipt !== 'delivered' || peerReadUpToTs > 0)
}

function leaveAgain({ id, to, body }: ChatMessage): void {
  log.warn('mam', 'the server has lost a text – it leaves again', { chat: to, id })
  sentAgain().add(id)
  sendChatMessage(to, body, { existingId: id }).catch((error: unknown) =>
    log.warn('mam', 'lost text not sent', { id, error }),
  )
}

const awaitedTexts = (account: string): ChatMessage[] =>
  Object.values(useSession.getState().messages)
    .flatMap((list) => list.filter(isAwaited))
    .filter(({ to }) => !sameBareJid(to, account))

export type LostTexts = ReturnType<typeof watchLostTexts>

/** To be made before the archive is asked: what leaves meanwhile may be missing in the answer. */
export function watchLostTexts(account: string) {
  const taken = new Set(awaitedTexts(account).map(({ id }) => id))
  let since = Infinity
  return {
    /** The archive is read from this time on. */
    noteStart: (ts: number): void => void (since = Math.min(since, ts)),
    noteRead(items: readonly ArchiveItem[]): void {
      for (const { msg, archiveId } of items)
        if (bareJid(msg.attrs.from) === account) taken.delete(messageStableId(msg, { by: account, id: archiveId }))
    },
    /** The archive was read to its end. */
    async sendAgain(owner: ArchiveOwner): Promise<void> {
      const isMissing = ({ id, ts }: ChatMessage) => taken.has(id) && ts > since
      const missing = () => awaitedTexts(account).filter(isMissing)
      for (const chat of new Set(missing().map(({ to }) => to))) {
        const ids = missing().flatMap(({ id, to }) => (to === chat ? [id] : []))
        // This device's clock may have been wrong when it dated them.
        const found = await findArchived(chat, ids, since - DAY_MS)
        owner.check()
        for (const message of missing())
          if (message.to === chat && ids.includes(message.id) && !found.has(message.id)) leaveAgain(message)
      }
    },
  }
}

/**
 * The same for a group whose archive lacks what it had. `lost`: what stands among the texts that were read again and
 * isn't there, oldest first. What all have read stays: they would get it anew, after a reload also as unread.
 */
export function sendLostInRoom(room: string, lost: readonly ChatMessage[]): void {
  const people = allowedPeople(bareJid(useSession.getState().jid), room)
  const ownNick = contactOf(room)?.mucNick
  const isAwaitedFrom = (place: number) => {
    const readers = new Set(lost.slice(place).flatMap(({ readBy = [] }) => readBy))
    readers.delete(ownNick ?? '')
    return readers.size < people.length
  }
  const awaited = lost.filter((message, place) => mayLeaveAgain(message) && isAwaitedFrom(place))
  const lastDay = (awaited.at(-1)?.ts ?? 0) - DAY_MS
  for (const message of awaited) if (message.ts > lastDay) leaveAgain(message)
}
