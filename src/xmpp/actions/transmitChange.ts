import { errorText } from '@/core/errorText'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { showToast } from '@/core/notify/toast'
import { serverNow } from '@/core/serverTime'
import { isRoomJid } from '@/core/session/contactOf'
import { rememberDeleted } from '@/core/session/deletedHere'
import { isUnsent } from '@/core/session/messageMerge'
import { assignedId } from '@/core/session/sameMessage'
import { useSession } from '@/core/session/sessionStore'
import { timeOfNew } from '@/core/session/storedMessages'
import { mayModerate, moderateMessage } from '@/xmpp/actions/editAndRetract'
import { encodeMessageAction } from '@/xmpp/actions/messageActionPayload'
import { applyChange } from '@/xmpp/actions/recentChanges'
import { captureSession, LINE_BROKE } from '@/xmpp/client/captureSession'
import { xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { whileConnected } from '@/xmpp/client/whileConnected'
import { ConnectionChanged, DeliveryRefused, NoReadersYet, ReaderAway } from '@/xmpp/outbox/outboxErrors'
import type { MessageChange, OutboxItem } from '@/xmpp/outbox/outboxItems'
import type { MarkWireAttempted } from '@/xmpp/outbox/textOutbox'
import { control, ControlNotSealed, encryption, type EncryptOptions, type Sealed } from '@/xmpp/ports'
import { noteLeftOut } from '@/xmpp/sending/lateReaders'
import { findOwnMessage, ownMessageRecord } from '@/xmpp/sending/ownMessages'
import { sendConfirmed } from '@/xmpp/sending/sendConfirmed'
import { originIdChild } from '@/xmpp/sending/textStanza'
import { everyRoomReader, roomReaders } from '@/xmpp/sending/roomReaders'
import { demandKeys, lackOf, seal, unlessLineBreaks } from '@/xmpp/sending/transmitText'

/** A queued deletion, edit or set of reactions. */
export type QueuedChange = OutboxItem & { change: MessageChange }

export const isQueuedChange = (item: OutboxItem): item is QueuedChange => item.change !== undefined

type Action = Exclude<MessageChange, { kind: 'reactions' }>

/** Encrypts the action for the readers of the message. It is deleted also where its author allows no more reading. */
function sealAction(peer: string, change: Action, account: string, refusal: string): Promise<Sealed> {
  const own = findOwnMessage(change.targetId, peer)
  const isGroup = isRoomJid(peer)
  const deletes = change.kind === 'retract'
  const targetId = (deletes && isGroup && own && assignedId(own, peer)) || change.targetId
  // The edit repeats a message that another own device may have sent to confirmed devices only.
  const readers: EncryptOptions['readers'] = deletes ? 'refused too' : own?.encrypted ? 'confirmed' : undefined
  const room = isGroup ? (deletes ? everyRoomReader : roomReaders)(account, peer) : undefined
  const isAlone = room && room.members.length + room.awayMembers.length === 0
  if (isAlone && refusal) throw new DeliveryRefused(refusal) // only the room could do it
  if (isAlone) throw new NoReadersYet('🔒 Не найдены устройства участников группы.')
  return seal({ to: peer, body: encodeMessageAction({ v: 1, ...change, targetId }) }, { ...room, readers })
}

/** Whether the other side reads without keys, which it may never have: no change can be encrypted for it. */
function isOutOfReach(peer: string, { targetId }: Action): boolean {
  const own = findOwnMessage(targetId, peer)
  return own !== undefined && !own.encrypted && !isUnsent(own) && !isRoomJid(peer) && encryption.hasNoDevices(peer)
}

/** They say since when they count: they may leave after what another own device said later. */
async function sealReactions(
  peer: string,
  type: 'chat' | 'groupchat',
  { targetId, emojis, at = 0 }: Extract<MessageChange, { kind: 'reactions' }>,
  ts: number,
): Promise<Sealed> {
  const since = String(Math.min(at || ts, serverNow())) // without a line the clock may have been wrong
  const children = emojis.map((emoji) => xml('reaction', {}, emoji))
  const reactions = xml('reactions', { xmlns: NS.REACTIONS, id: targetId, at: since }, ...children)
  const elements = await control.seal('reactions', peer, type, reactions).catch((error: unknown) => {
    throw error instanceof ControlNotSealed ? lackOf({ to: peer }, error.refusal) : error
  })
  return { elements, mayStillGo: () => true }
}

/**
 * Moderation takes an own message out of the room's history too, but few may do that. Answers why it didn't happen;
 * nothing when it did.
 */
function moderateOwn(client: XmppClient, { to, change }: QueuedChange): Promise<string | undefined> {
  const own = change.kind === 'retract' && isRoomJid(to) && mayModerate(to) && findOwnMessage(change.targetId, to)
  if (!own) return Promise.resolve('')
  return whileConnected(client, moderateMessage(to, own), LINE_BROKE).then(() => undefined, errorText)
}

/**
 * One attempt to tell the others of a deletion, an edit or reactions. Resolves when the server has it, or the user knows
 * that it's impossible.
 */
export const transmitChange = (item: QueuedChange, markWireAttempted: MarkWireAttempted): Promise<void> =>
  unlessLineBreaks(async () => {
    const { client, account, sameAccount, sameConnection } = captureSession()
    if (!client || !account) throw new ConnectionChanged()
    const refusal = await moderateOwn(client, item)
    if (refusal === undefined) return
    await demandKeys(account)
    const { id, change } = item
    const peer = bareJid(item.to)
    const type = isRoomJid(peer) ? 'groupchat' : 'chat'
    const reacts = change.kind === 'reactions'
    const sealed = await (reacts
      ? sealReactions(peer, type, change, item.ts)
      : sealAction(peer, change, account, refusal).catch((error: unknown) => {
          if (error instanceof NoReadersYet && isOutOfReach(peer, change)) return undefined
          throw error
        }))
    if (!sealed) return showToast('Это ушло без шифрования – такое уже не изменить и не удалить.')
    if (!sameConnection() || !(await markWireAttempted(sealed.mayStillGo)) || !sameConnection())
      throw new ConnectionChanged()
    const stanza = xml(
      'message',
      { type, to: peer, id },
      change.kind === 'retract' && originIdChild(id),
      ...sealed.elements,
      xml(reacts && change.isKept ? 'no-store' : 'store', { xmlns: NS.HINTS }),
      change.kind === 'edit' && xml('active', { xmlns: NS.CHATSTATES }),
    )
    await sendConfirmed(client, stanza).catch((error: unknown) => {
      // A server that keeps no reaction for somebody who is away returns it.
      throw reacts && type === 'chat' && error instanceof DeliveryRefused ? new ReaderAway(error.message) : error
    })
    log.info('msg', 'change sent', { kind: change.kind, peer, targetId: change.targetId })
    if (!sameAccount()) return
    if (reacts && type === 'groupchat') noteLeftOut(account, peer, change.targetId)
    applyOwnChange(item)
  })

/** The others have it: from now on it counts here too, also for older copies of the message that the archive brings. */
export function applyOwnChange(item: QueuedChange): void {
  const { id, to, change } = item
  if (change.kind === 'reactions') return
  const { targetId } = change
  const { jid } = useSession.getState()
  if (jid && change.kind === 'retract' && !findOwnMessage(targetId, to))
    // The text was deleted here before. A device that gets the history from here can't decrypt this deletion either.
    return rememberDeleted(jid, to, [ownMessageRecord(jid, item, 'sent')], { changes: [[id, targetId]] })
  const ts = timeOfNew(to)
  const apply = () => {
    const { applyMessageCorrection, deleteMessageLocal } = useSession.getState()
    const message = findOwnMessage(targetId, to)
    if (!message) return
    if (change.kind === 'retract') {
      deleteMessageLocal(to, message)
      // A device that gets the history from here can't decrypt any of them.
      const ids = [...(message.takenEdits ?? []), id]
      const changes = ids.map((change) => ({ ...message, id: change, stanzaIds: undefined }))
      rememberDeleted(message.from, to, [{ ...message, retracted: true }, ...changes], {
        changes: ids.map((change) => [change, targetId]),
      })
    } else if (!message.takenEdits?.includes(id)) applyMessageCorrection(to, message, change.body, id, ts)
  }
  applyChange(to, { id: `own ${id}`, targetId, ts, apply })
}
