import { countOf } from '@/core/countOf'
import { errorText } from '@/core/errorText'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { dateByLeaving, placeByConfirmation } from '@/core/places/ownPlaces'
import { signalModeKind } from '@/core/protocol/signalIds'
import { isRoomJid } from '@/core/session/contactOf'
import { detectMediaKind } from '@/core/session/mediaKind'
import { useSession } from '@/core/session/sessionStore'
import { fetchMamHistory } from '@/xmpp/archive/chatHistoryPages'
import { KEYS_CONFLICT, KEYS_ELSEWHERE, keysPlace, keysTaken } from '@/xmpp/client/keysElsewhere'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { noteSent } from '@/xmpp/history/sentTexts'
import {
  ConnectionChanged,
  DeliveryUnconfirmed,
  KeysElsewhere,
  KeysNotLoaded,
  KeysNotSaved,
  NoAnswerAboutKeys,
  NoReadersYet,
  TextOmemoTrustRequired,
  TextOmemoUnavailable,
} from '@/xmpp/outbox/outboxErrors'
import { needsConfirmedReaders, type OutboxItem } from '@/xmpp/outbox/outboxItems'
import { activeTextOutbox, type MarkWireAttempted } from '@/xmpp/outbox/textOutbox'
import { encryption, type EncryptOptions, type EncryptRefusal, type Sealed } from '@/xmpp/ports'
import { noteWrittenTo } from '@/xmpp/roster/familiarNames'
import { allowedPeople, roomReaders } from '@/xmpp/sending/roomReaders'
import { sendChatState } from '@/xmpp/sending/chatState'
import { findOwnMessage } from '@/xmpp/sending/ownMessages'
import { sendConfirmed } from '@/xmpp/sending/sendConfirmed'
import { sendProgressStore } from '@/xmpp/sending/sendProgress'
import { encryptedTextStanza, hasIllegalXmlChars } from '@/xmpp/sending/textStanza'

/** So many of the archive's newest entries are read at a time, and so many times at most. */
const NEWEST_ENTRIES = 10
const MOST_PAGES = 10

/** To be called while the user types. */
export function prepareToSend(chat: string): void {
  const account = useSession.getState().jid
  if (!account) return
  const { members, awayMembers } = isRoomJid(chat) ? roomReaders(account, chat) : { members: [chat], awayMembers: [] }
  encryption.prepareToSend([...members, ...awayMembers])
}

function encryptOptions(item: OutboxItem, account: string, group: boolean, queued: boolean): EncryptOptions {
  if (group) {
    const readers = roomReaders(account, item.to)
    if (readers.members.length === 0) log.info('msg', 'MUC OMEMO: waiting for member identities', { room: item.to })
    if (readers.members.length + readers.awayMembers.length === 0)
      throw new NoReadersYet(
        '🔒 В группе нет получателей OMEMO (нужны real JID членов группы). Дождитесь подключения участников. Открытым текстом не отправляем.',
      )
    return readers
  }
  return queued && needsConfirmedReaders(item, account) ? { requireVerifiedRecipients: true } : {}
}

/**
 * Whether encryption refused only because it is too early: the readers have no keys yet, or the user allowed nobody in
 * the room, or none of their devices.
 */
const lacksReaders = ({ to }: Pick<OutboxItem, 'to'>, { reason }: EncryptRefusal): boolean =>
  reason === 'no_devices' || (reason === 'no_trusted' && isRoomJid(to))

/** What a queued message must wait for that encryption refused. */
export function lackOf(item: Pick<OutboxItem, 'to'>, refusal: EncryptRefusal): Error {
  if (refusal.mustConfirm) return new TextOmemoTrustRequired('Подтвердите устройства собеседника для отправки.')
  const why = refusal.message || '🔒 Не удалось зашифровать. Сообщение не отправлено открытым текстом.'
  if (refusal.reason === 'no_answer') return new NoAnswerAboutKeys(why)
  if (lacksReaders(item, refusal)) return new NoReadersYet(why)
  if (encryption.areKeysUnsaved()) return new KeysNotSaved()
  // Somebody in the group can't be reached now, which isn't the message's fault.
  return isRoomJid(item.to) && refusal.reason === 'no_session' ? new NoReadersYet(why) : new TextOmemoUnavailable(why)
}

/** Encrypts what a queued message says. Fails with what it must wait for. */
export async function seal(item: Pick<OutboxItem, 'to' | 'body'>, options: EncryptOptions): Promise<Sealed> {
  const answer = await encryption.encryptMessage(bareJid(item.to), item.body, options)
  if (answer.ok) return answer
  throw lackOf(item, answer)
}

/** Tries to take the keys over: the other window may be closed by now. What it left goes first. */
async function takeKeysOver(account: string): Promise<void> {
  await encryption.init(account).catch(() => {}) // the other window still has them
  if (!encryption.canEncrypt()) return
  void activeTextOutbox()?.takeOver()
  keysTaken.tell()
}

/** Fails with what must happen before a queued message can be encrypted. */
export async function demandKeys(account: string): Promise<void> {
  if (encryption.canEncrypt()) return
  if (keysPlace().elsewhere) await takeKeysOver(bareJid(account))
  if (encryption.canEncrypt()) throw new ConnectionChanged()
  if (keysPlace().elsewhere) throw new KeysElsewhere(KEYS_ELSEWHERE)
  if (keysPlace().inConflict) throw new Error(KEYS_CONFLICT)
  if (encryption.areKeysUnsaved()) throw new KeysNotSaved()
  throw new KeysNotLoaded('🔒 Шифрование пока недоступно. Сообщение сохранено, повторим отправку автоматически.')
}

/** Reads the archive until the text is there. Each device's receipts and read marks stand behind it. */
async function readBackTo(id: string, peer: string): Promise<void> {
  const options = { max: NEWEST_ENTRIES, keepCursor: true }
  let page = await fetchMamHistory(peer, options)
  const isThere = () => page.complete || page.messages.some((message) => message.id === id)
  for (let more = MOST_PAGES - 1; more > 0 && page.firstId && !isThere(); more--)
    page = await fetchMamHistory(peer, { ...options, beforeId: page.firstId, beforePlace: page.firstPlace })
}

async function transmit(item: OutboxItem, markWireAttempted?: MarkWireAttempted): Promise<void> {
  if (signalModeKind(item.id)) throw new Error('Сообщение ожидает отправки в защищённой очереди.')
  const client = getXmpp()
  if (!client) {
    log.warn('msg', 'SEND_WAIT not connected', { id: item.id })
    throw new Error('Not connected')
  }
  const { jid: account, patchOwnMessage, updateReceipt } = useSession.getState()
  if (!account) {
    log.error('msg', 'SEND_ABORT no jid', { id: item.id })
    throw new Error('No JID')
  }
  const { id } = item
  const peer = bareJid(item.to)
  const group = isRoomJid(peer)
  const progress = sendProgressStore.getState()
  log.info('msg', 'SEND_STEP build', {
    peer,
    kind: detectMediaKind(item.body),
    length: item.body.length,
    id,
    omemoPrefer: true,
    canEncrypt: encryption.canEncrypt(),
    replyTo: item.replyTo?.id,
    type: group ? 'groupchat' : 'chat',
    attempt: item.attempts + 1,
  })
  progress.startSend(peer, id, 'Шифрование OMEMO...', group ? 'Групповой чат' : 'Личный чат')
  progress.addLog(peer, `Инициализация отправки id=${id}`)
  await demandKeys(account)
  progress.updateStage(peer, 'encrypting', 'Шифрование OMEMO...', 'Генерация ключей шифрования')
  progress.addLog(peer, `Шифрование сообщения (${item.body.length} симв.) для устройств ${peer}`)
  log.marker('SEND_OMEMO_TRY', { id, peer, group })

  const queued = markWireAttempted !== undefined
  const readers = group ? allowedPeople(account, peer) : []
  /** Whether everybody who is allowed now has a key: somebody may have been added since the encryption. */
  const isSealedForAll = () => !group || allowedPeople(account, peer).every((jid) => readers.includes(jid))
  let keepOwnKey = (): Promise<void> => Promise.resolve()
  const { elements: sealed, mayStillGo } = await seal(item, {
    ...encryptOptions(item, account, group, queued),
    ...(queued && { keepLater: (keep) => (keepOwnKey = keep) }),
  })
  const stanza = encryptedTextStanza({ to: peer, id, group, sealed, replyTo: item.replyTo })
  const wire = stanza.toString()
  log.debug('omemo', 'text stanza', { length: wire.length, xml: wire.slice(0, 400) })
  if (hasIllegalXmlChars(wire)) throw new Error('OMEMO stanza contains illegal XML control chars')

  progress.addLog(
    peer,
    `OMEMO: ключи сформированы (${countOf(sealed.length, 'блок', 'блока', 'блоков')}, ${wire.length} байт)`,
    'ok',
  )
  progress.updateStage(peer, 'transmitting', 'Связь со тремзором (XMPP)...', 'Передача станзы на сервер')
  progress.addLog(peer, 'Отправка зашифрованной станзы через шлюз XMPP')
  const lost = () => getXmpp() !== client
  if (lost() || (await markWireAttempted?.(() => mayStillGo() && isSealedForAll())) === false || lost())
    throw new ConnectionChanged()
  dateByLeaving(id, peer)
  const place = () => findOwnMessage(id, peer)?.place ?? 0
  const placeOnLeaving = place()
  const arrived = sendConfirmed(client, stanza)
  const kept = keepOwnKey().catch((error: unknown) => log.warn('msg', 'own key not kept', { id, error }))
  await arrived
  // A message that was written before may have arrived then.
  if (!group && !item.wireAttempted) placeByConfirmation(id, peer)
  noteSent(account, findOwnMessage(id, peer) ?? item)

  progress.addLog(peer, 'Станза принята шлюзом сервера', 'ok')
  log.marker('SEND_OMEMO_OK', { id, length: wire.length, group })
  patchOwnMessage(id, { encrypted: true, sendError: undefined, ...(group && { receipt: undefined }) })
  // Never lowers the state: the peer's receipt may arrive before the server's confirmation.
  if (!group) {
    updateReceipt(id, 'sent', peer)
    noteWrittenTo(peer)
  }
  progress.finishSuccess(peer, 'Сообщение отправлено на сервер', 'На сервере')
  log.marker('SEND_UI_OK', { id })
  if (!group && bareJid(useSession.getState().activeJid) === peer)
    await sendChatState(peer, 'active').catch((error: unknown) =>
      log.warn('msg', 'chatstate after send failed', { error }),
    )
  await kept // the message stays queued until then: after a crash it is sent again, and stays readable here
  // What came before the confirmation may have reached the server after the message: only the archive knows.
  if (!group && place() > placeOnLeaving) readBackTo(id, peer).catch(() => {}) // logged there
  log.marker('SEND_END', { id })
}

/** If the connection was lost, that is the reason, whatever the failed step says: the next one may succeed. */
export async function unlessLineBreaks<T>(attempt: () => Promise<T>): Promise<T> {
  const client = getXmpp()
  try {
    return await attempt()
  } catch (failure) {
    const lost = client !== null && getXmpp() !== client && !(failure instanceof DeliveryUnconfirmed)
    throw lost ? new ConnectionChanged() : failure
  }
}

/** One attempt to send a message, encrypted. Resolves when the server has it. */
export async function transmitEncryptedText(item: OutboxItem, markWireAttempted?: MarkWireAttempted): Promise<void> {
  try {
    await unlessLineBreaks(() => transmit(item, markWireAttempted))
  } catch (error) {
    const message = errorText(error)
    sendProgressStore.getState().addLog(item.to, `Не ушло: ${message}`, 'warn')
    log.warn('msg', 'SEND_ATTEMPT_FAIL', { id: item.id, error: message, attempt: item.attempts + 1 })
    throw error
  }
}
