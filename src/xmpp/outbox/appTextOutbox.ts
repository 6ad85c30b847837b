import { userErrorText } from '@/core/errorText'
import { onAnnounced } from '@/core/appBus'
import { calmly } from '@/core/calmly'
import { decisionsRestored } from '@/core/decisionCopy'
import { bareJid, sameBareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import type { ChatMessage } from '@/core/session/chatMessage'
import { contactOf, isRoomJid } from '@/core/session/contactOf'
import { deletedHere } from '@/core/session/deletedHere'
import { useSession } from '@/core/session/sessionStore'
import { findStoredMessage } from '@/core/session/storedMessages'
import { applyOwnChange, isQueuedChange, type QueuedChange, transmitChange } from '@/xmpp/actions/transmitChange'
import { liveStanzaBufferOf } from '@/xmpp/archive/startupBuffer'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { type OutboxItem, outboxKey, parseOutbox } from '@/xmpp/outbox/outboxItems'
import { activeTextOutbox, createTextOutbox, type TextOutbox } from '@/xmpp/outbox/textOutbox'
import { encryption } from '@/xmpp/ports'
import { awaitsReview } from '@/xmpp/rooms/roomReview'
import { isMucSendReady } from '@/xmpp/rooms/roomState'
import { ensureContact } from '@/xmpp/roster/roster'
import { reactForLateReaders } from '@/xmpp/sending/lateReaders'
import { findOwnMessage, ownMessageRecord } from '@/xmpp/sending/ownMessages'
import { sendProgressStore } from '@/xmpp/sending/sendProgress'
import { transmitEncryptedText } from '@/xmpp/sending/transmitText'

/**
 * Wakes messages that wait for devices or readers, when a device appeared or was decided about, or people of a room
 * were allowed. Collected for a while: anybody can publish lists without end, and each attempt costs work.
 */
function onTrustNews(resume: (peers: ReadonlySet<string>) => void): void {
  let peers = new Set<string>()
  const tell = calmly(() => {
    const told = peers
    peers = new Set()
    resume(told)
  })
  const news = ({ account, peer }: { account: string; peer: string }) => {
    if (!peer || !sameBareJid(account, useSession.getState().jid)) return
    peers.add(bareJid(peer))
    tell()
  }
  onAnnounced('tremzor-omemo-device-verified', news)
  onAnnounced('tremzor-omemo-device-list-changed', news)
  onAnnounced('tremzor-room-recipients', ({ account, room }) => news({ account, peer: room }))
}

/**
 * Whether the keys are just being loaded, as after each new connection. Nothing is wrong then, and sending unencrypted
 * needn't be offered.
 */
function areKeysLoading(): boolean {
  const client = getXmpp()
  return client !== null && !encryption.canEncrypt() && liveStanzaBufferOf(client) !== undefined
}

/** What the message shows once the server has it. */
const reached = ({ to }: OutboxItem): Partial<ChatMessage> => ({
  receipt: isRoomJid(to) ? undefined : 'sent',
  encrypted: true,
  sendError: undefined,
})

/** The reactions that the message shows as the user's own, unless another device has changed them since. */
function showReactions(to: string, targetId: string, emojis: readonly string[], at: number): void {
  const { jid, takeReactions } = useSession.getState()
  const message = findStoredMessage(to, targetId)
  if (jid && message) takeReactions(to, [{ message, who: jid, emojis, at }])
}

/**
 * A refused deletion or edit stays for the user, who decides at its message if it is still there; a reaction is quickly
 * made again.
 */
function onChangeFailed({ id, to, change, ts, error = '' }: QueuedChange): void {
  log.warn('msg', 'change failed', { id, kind: change.kind, error })
  if (change.kind === 'edit' || (change.kind === 'retract' && findOwnMessage(change.targetId, to))) return
  activeTextOutbox()?.drop(id)
  if (change.kind === 'reactions') showReactions(to, change.targetId, change.before, (change.at ?? ts) + 1)
  const what = change.kind === 'reactions' ? 'Реакция не отправлена' : 'У всех не удалено'
  showToast(`${what}: ${userErrorText(error)}`)
}

/** The queue's older copy also had what was deleted right before a crash. */
function dropDeleted({ id, to }: OutboxItem): void {
  const { jid, deleteMessageLocal } = useSession.getState()
  const text = findOwnMessage(id, to)
  if (text && deletedHere('disk', bareJid(jid), to)(text)) deleteMessageLocal(to, text)
}

function create(): TextOutbox {
  const session = () => useSession.getState()
  const progress = () => sendProgressStore.getState()
  const outbox = createTextOutbox({
    account: () => session().jid,
    online: () => session().conn === 'online' && getXmpp() !== null,
    transmit: (item, mark) => (isQueuedChange(item) ? transmitChange(item, mark) : transmitEncryptedText(item, mark)),
    ensureBubble(item) {
      const account = session().jid
      if (!account) return
      if (isQueuedChange(item)) {
        const { change, to, ts } = item
        if (change.kind === 'reactions') showReactions(to, change.targetId, change.emojis, change.at ?? ts)
        return
      }
      const own = findOwnMessage(item.id)
      const receipt = item.state.is === 'failed' ? 'failed' : 'sending'
      if (own?.omemoError) {
        // It was sent, but the program died before saving the key to the archived copy. The queue still has its text.
        const { ts: _, ...words } = ownMessageRecord(account, item, 'sent')
        session().patchOwnMessage(item.id, { ...words, ...reached(item), omemoError: undefined })
      } else if (own) {
        // The local history took it for lost: only the database knew that it is queued.
        if (own.receipt === 'failed' && receipt === 'sending')
          session().patchOwnMessage(item.id, { receipt, sendError: item.error })
        // Local storage had no room for an edit of it: only the database knows what will leave.
        if (item.wireAttempted === false && own.body !== item.body)
          session().patchOwnMessage(item.id, { body: item.body })
        return
      }
      // The bookmarks load later: without this, the room would be listed as a person.
      if (isRoomJid(item.to) && !contactOf(item.to)) ensureContact(item.to, { kind: 'group' })
      session().addMessage(ownMessageRecord(account, item, receipt, item.error))
    },
    onGone(item, left) {
      if (isQueuedChange(item)) return left ? applyOwnChange(item) : undefined
      const state: Partial<ChatMessage> = left ? reached(item) : { receipt: 'failed', sendError: 'Не отправилось' }
      session().patchOwnMessage(item.id, state)
      void decisionsRestored().then(() => dropDeleted(item))
    },
    onRetryLater(item) {
      if (item.change) return
      session().patchOwnMessage(item.id, { receipt: 'sending', sendError: item.error })
      progress().addLog(
        item.to,
        `Повтор через паузу (попытка ${item.attempts + (item.waits ?? 0)}): ${item.error}`,
        'warn',
      )
    },
    onTrustPending(item) {
      if (item.change) return
      session().patchOwnMessage(item.id, { receipt: 'sending', sendError: item.error })
      progress().addLog(item.to, 'Ждём подтверждения устройств', 'warn')
    },
    onFailed(item) {
      if (isQueuedChange(item)) return onChangeFailed(item)
      const error = userErrorText(item.error ?? '', 'Не отправилось')
      session().patchOwnMessage(item.id, { receipt: 'failed', sendError: error })
      progress().finishError(item.to, error)
      log.error('msg', 'SEND_FAIL', { id: item.id, attempts: item.attempts, error })
    },
    subscribe: (listener) => useSession.subscribe(listener),
    isAway: (peer) => !isRoomJid(peer) && !contactOf(peer)?.resources?.length,
    defer: ({ to, ts }) => areKeysLoading() || (isRoomJid(to) && (!isMucSendReady(to) || awaitsReview(to, ts))),
  })
  onTrustNews((peers) => {
    // A group's messages may wait for any of its members.
    const chats = new Set(outbox.items().map(({ to }) => to))
    for (const chat of chats) if (peers.has(chat) || isRoomJid(chat)) outbox.wakeWaiting(chat)
    reactForLateReaders(bareJid(session().jid))
  })
  if (typeof window !== 'undefined')
    window.addEventListener('storage', ({ key, newValue }) => {
      if (key?.startsWith(outboxKey(''))) outbox.lookElsewhere(parseOutbox(() => newValue).items)
    })
  return outbox
}

let outbox: TextOutbox | undefined

/** The program's only message queue. Created when the program loads, so that queued messages show at once. */
export const getTextOutbox = (): TextOutbox => (outbox ??= create())
