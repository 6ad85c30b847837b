import { makeId } from '@/core/ids'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { signalModeKind } from '@/core/protocol/signalIds'
import { type ChatMessage, isWhisper } from '@/core/session/chatMessage'
import { isRoom } from '@/core/session/contact'
import { contactOf } from '@/core/session/contactOf'
import { findSameIdentity } from '@/core/session/messageIndex'
import { assignedId } from '@/core/session/sameMessage'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith, timeOfNew } from '@/core/session/storedMessages'
import { encodeMessageAction, type MessageAction } from '@/xmpp/actions/messageActionPayload'
import { applyChange } from '@/xmpp/actions/recentChanges'
import { captureSession, type SameConnection } from '@/xmpp/client/captureSession'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { DeliveryUnconfirmed } from '@/xmpp/outbox/outboxErrors'
import { activeTextOutbox } from '@/xmpp/outbox/textOutbox'
import { encryption, type EncryptOptions } from '@/xmpp/ports'
import { sendConfirmed } from '@/xmpp/sending/sendConfirmed'
import { findOwnMessage } from '@/xmpp/sending/ownMessages'
import { originIdChild } from '@/xmpp/sending/textStanza'
import { roomPeople, roomReaders } from '@/xmpp/sending/transmitText'

interface Connection {
  client: XmppClient
  account: string
  sameConnection: SameConnection
}

export function requireConnection(): Connection {
  const { client, account, sameConnection } = captureSession()
  if (!client || !account) throw new Error('Not connected')
  return { client, account, sameConnection }
}

/** Encrypts the action for the readers of the message. It is deleted also where its author allows no more reading. */
async function sealAction(
  { account, sameConnection }: Connection,
  peer: string,
  action: MessageAction,
  sentences: { unavailable: string; refused: string },
  readers: EncryptOptions['readers'],
): Promise<Element[]> {
  if (!encryption.canEncrypt()) throw new Error(sentences.unavailable)
  const people = readers === 'refused too' ? roomPeople : roomReaders
  const room = isRoom(contactOf(peer)) ? people(account, peer) : undefined
  if (room && room.members.length + room.awayMembers.length === 0)
    throw new Error('🔒 Не найдены устройства участников группы.')
  const sealed = await encryption.encryptMessage(peer, encodeMessageAction(action), { ...room, readers })
  if (sealed.ok && sameConnection()) return sealed.elements
  const untrusted = !sealed.ok && readers === 'confirmed' && sealed.message
  throw new Error(untrusted || sentences.refused)
}

async function write({ client, sameConnection }: Connection, message: Element): Promise<void> {
  try {
    await sendConfirmed(client, message)
  } catch (error) {
    // The error's own text promises another try, which only queued messages get.
    if (!(error instanceof DeliveryUnconfirmed)) throw error
    throw new Error('Подключение изменилось. Локальная история не изменена.', { cause: error })
  }
  if (!sameConnection()) throw new Error('Аккаунт сменился. Локальная история не изменена.')
}

function applyOwnEdit(peer: string, id: string, body: string, editId?: string): void {
  const message = findOwnMessage(id, peer)
  const isTaken = editId !== undefined && message?.takenEdits?.includes(editId)
  if (message && !isTaken) useSession.getState().applyMessageCorrection(peer, message, body, editId)
}

const NO_EDIT_YET = 'Правка этого сообщения пока недоступна'

/** Replaces the text of an own message for everybody. */
export async function correctMessage(to: string, messageId: string, text: string): Promise<void> {
  if (signalModeKind(messageId)) throw new Error(NO_EDIT_YET)
  const body = text.trim()
  if (!body) throw new Error('Пустой текст')
  const peer = bareJid(to)
  // An edit would overtake a message that is still queued, whose old text would then arrive last.
  const outbox = activeTextOutbox()
  if (outbox?.has(messageId)) {
    if (!outbox.rewrite(messageId, body)) throw new Error(NO_EDIT_YET)
    return applyOwnEdit(peer, messageId, body)
  }
  const connection = requireConnection()
  const action: MessageAction = { v: 1, kind: 'edit', targetId: messageId, body }
  const sealed = await sealAction(
    connection,
    peer,
    action,
    {
      unavailable: '🔒 Шифрование пока недоступно. Правка не отправлена.',
      refused: '🔒 Не удалось зашифровать правку. Попробуйте ещё раз.',
    },
    // The edit repeats a message that another own device may have sent to confirmed devices only.
    findOwnMessage(messageId, peer)?.encrypted ? 'confirmed' : undefined,
  )
  const editId = makeId('ed')
  const message = xml(
    'message',
    { type: isRoom(contactOf(peer)) ? 'groupchat' : 'chat', to: peer, id: editId },
    ...sealed,
    xml('store', { xmlns: NS.HINTS }),
    xml('active', { xmlns: NS.CHATSTATES }),
  )
  await write(connection, message)
  const apply = () => applyOwnEdit(peer, messageId, body, editId)
  applyChange(peer, { id: makeId('own'), targetId: messageId, editId, ts: timeOfNew(peer), apply })
  log.info('msg', 'correction sent', { peer, messageId })
}

/** The stored message: a screen may hold an older copy, without the ids that were added since. */
const asStored = (peer: string, message: ChatMessage) => findSameIdentity(messagesWith(peer), message) ?? message

/** Deletes an own message for everybody. */
export async function retractMessage(to: string, message: ChatMessage): Promise<void> {
  if (signalModeKind(message.id)) throw new Error('Удаление этого сообщения у всех пока недоступно')
  const connection = requireConnection()
  const peer = bareJid(to)
  const group = isRoom(contactOf(peer))
  const targetId = (group && assignedId(asStored(peer, message), peer)) || message.id
  const sealed = await sealAction(
    connection,
    peer,
    { v: 1, kind: 'retract', targetId },
    {
      unavailable: '🔒 Шифрование пока недоступно. Удаление не отправлено.',
      refused: '🔒 Не удалось защитить удаление. Повторите после подключения.',
    },
    'refused too',
  )
  const id = makeId('rt')
  const stanza = xml(
    'message',
    { type: group ? 'groupchat' : 'chat', to: peer, id },
    originIdChild(id),
    ...sealed,
    xml('store', { xmlns: NS.HINTS }),
  )
  await write(connection, stanza)
  useSession.getState().deleteMessageLocal(peer, message)
  log.info('msg', 'retract sent', { peer, messageId: message.id, targetId, group, id })
}

/** Removes the message on this device only. */
export function deleteMessageForMe(peer: string, message: ChatMessage): void {
  useSession.getState().deleteMessageLocal(peer, message)
  log.info('msg', 'delete local only', { peer, messageId: message.id })
}

/** Removes somebody's message from a room; the server asks whether we may. */
export async function moderateMessage(jid: string, message: ChatMessage, reason?: string): Promise<void> {
  const { client } = requireConnection()
  const room = bareJid(jid)
  const stored = asStored(room, message)
  if (isWhisper(stored)) throw new Error('Это написано только вам: удалите у себя')
  const targetId = assignedId(stored, room) ?? (stored.fromArchive ? stored.id : undefined)
  if (!targetId)
    throw new Error(
      'У сообщения нет stanza-id группы – модерация невозможна. Такое бывает у старых сообщений, загруженных до обновления.',
    )
  const moderate = xml(
    'moderate',
    { xmlns: NS.MODERATE, id: targetId },
    xml('retract', { xmlns: NS.RETRACT }),
    reason && xml('reason', {}, reason),
  )
  await client.iqCaller.request(xml('iq', { type: 'set', to: room, id: makeId('mod') }, moderate))
  useSession.getState().deleteMessageLocal(room, message)
  log.info('msg', 'moderation sent', { room, messageId: message.id })
}
