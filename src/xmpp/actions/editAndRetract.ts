import { makeId } from '@/core/ids'
import { conditionOf, userErrorText } from '@/core/errorText'
import { bareJid, isCabinRoom } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { signalModeKind } from '@/core/protocol/signalIds'
import { type ChatMessage, isWhisper } from '@/core/session/chatMessage'
import { findSameIdentity } from '@/core/session/messageIndex'
import { assignedId } from '@/core/session/sameMessage'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith, timeOfNew } from '@/core/session/storedMessages'
import { captureSession } from '@/xmpp/client/captureSession'
import { xml } from '@/xmpp/client/createXmppClient'
import { StanzaTooLarge } from '@/xmpp/client/frameSize'
import { OUTBOX_BODY_LIMIT } from '@/xmpp/outbox/outboxItems'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'
import { requireOutbox } from '@/xmpp/outbox/textOutbox'
import { myMucAffiliation } from '@/xmpp/rooms/roomState'
import { findOwnMessage } from '@/xmpp/sending/ownMessages'

const NO_EDIT_YET = 'Правка этого сообщения пока недоступна'

/** Replaces the text of an own message for everybody, now or with a later connection. */
export function correctMessage(to: string, messageId: string, text: string): void {
  const body = text.trim()
  if (!body) throw new Error('Пустой текст')
  const peer = bareJid(to)
  const outbox = requireOutbox()
  const isDeleted = useTextOutbox.getState().changes[messageId]?.change.kind === 'retract'
  if (signalModeKind(messageId) || isDeleted) throw new Error(NO_EDIT_YET)
  if (body.length > OUTBOX_BODY_LIMIT) throw new StanzaTooLarge()
  const message = findOwnMessage(messageId, peer)
  if (!outbox.rewrite(messageId, body))
    outbox.change(peer, { kind: 'edit', targetId: messageId, body }, timeOfNew(peer))
  else if (message) useSession.getState().applyMessageCorrection(peer, message, body)
}

/** The stored message: a screen may hold an older copy, without the ids that were added since. */
const asStored = (peer: string, message: ChatMessage) => findSameIdentity(messagesWith(peer), message) ?? message

/** Deletes own messages for everybody, now or with a later connection. They stay until the others know. */
export function retractMessages(to: string, messages: readonly ChatMessage[]): void {
  const ids = messages.map(({ id }) => id)
  if (ids.some(signalModeKind)) throw new Error('Удаление этого сообщения у всех пока недоступно')
  const peer = bareJid(to)
  requireOutbox().retract(peer, ids, timeOfNew(peer))
}

/** Removes the messages on this device only. */
export function deleteMessagesForMe(peer: string, messages: readonly ChatMessage[]): void {
  useSession.getState().deleteMessagesLocal(peer, messages)
  log.info('msg', 'delete local only', { peer, count: messages.length, messageId: messages[0]?.id })
}

function moderationError(error: unknown): string {
  const condition = conditionOf(error)
  if (['forbidden', 'not-allowed', 'not-authorized'].includes(condition))
    return 'Не хватает прав: удалять в группе может только модератор или владелец.'
  if (['feature-not-implemented', 'service-unavailable'].includes(condition))
    return 'Сервер группы не поддерживает модерацию (нужен mod_muc_moderation).'
  return userErrorText(error)
}

export const mayModerate = (room: string): boolean => ['owner', 'admin'].includes(myMucAffiliation(room))

/** Removes a message from a room and its history; the server asks whether we may. Throws with a text for the user. */
export async function moderateMessage(jid: string, message: ChatMessage, reason?: string): Promise<void> {
  const { client } = captureSession()
  if (!client) throw new Error('Not connected')
  const room = bareJid(jid)
  const stored = asStored(room, message)
  if (isWhisper(stored)) throw new Error('Это написано только вам: удалите у себя')
  const targetId = assignedId(stored, room) ?? (stored.fromArchive ? stored.id : undefined)
  if (!targetId && isCabinRoom(room)) throw new Error('В каюте чужие сообщения у всех не удалить: удалите у себя')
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
  await client.iqCaller
    .request(xml('iq', { type: 'set', to: room, id: makeId('mod') }, moderate))
    .catch((error: unknown) => {
      throw new Error(moderationError(error), { cause: error })
    })
  useSession.getState().deleteMessageLocal(room, message)
  log.info('msg', 'moderation sent', { room, messageId: message.id })
}
