import { fromBase64 } from '@/core/bytes'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { findByAnyId } from '@/core/session/messageIndex'
import { messagesWith } from '@/core/session/storedMessages'
import { traceFinish, traceStart, traceStep } from '@/core/traces/processTraces'
import { isHydratedFor, resetDeadWorker } from '@/crypto/keys/accountKeys'
import { oldTextKey } from '@/crypto/keys/oldTextKeys'
import { currentGeneration } from '@/crypto/keys/workerClient'
import {
  workerDecryptKey,
  workerDecryptOften,
  workerDecryptPayload,
  workerDecryptPreKeyFresh,
  workerDecryptSignal,
  workerGetCachedPayloadKey,
} from '@/crypto/keys/workerOperations'
import { approvalHint, classifyKeyFailure, failureHint, type KeyFailure } from '@/crypto/manager/decryptFailure'
import { expectNewPins, hydratePeerIdentityPins, noteSenderDevice } from '@/crypto/manager/deviceLists'
import { renewAuthorSession } from '@/crypto/manager/renewAuthorSession'
import { holdMucStanza } from '@/crypto/manager/heldGroupStanzas'
import { captureReceiveOperation, omemo, type ReceiveCapture } from '@/crypto/manager/managerState'
import { takeOpened } from '@/crypto/manager/openTogether'
import { notePreKeyUsed } from '@/crypto/manager/ownDevices'
import { isReady } from '@/crypto/manager/readiness'
import { type KeyForUs, readEncryptedElement, type ReceivedElement } from '@/crypto/manager/receivedElement'
import { messageDigest } from '@/crypto/payload/messageDigest'
import { decryptOmemoPayload, payloadCacheAddress } from '@/crypto/payload/omemoPayload'
import { noteSentElsewhere, noteSentHere } from '@/crypto/manager/sharedKeys'
import { resolveDeviceTrust } from '@/crypto/trust/deviceTrust'
import type { CachedPayloadKey, Passing } from '@/crypto/worker/protocol'
import { readAgainSoon } from '@/xmpp/archive/readAgain'
import { noteClosedInRoom } from '@/xmpp/archive/roomCatchUp'
import type { Element } from '@/xmpp/client/createXmppClient'
import type { Closed, DecryptOptions, Opened } from '@/xmpp/ports'
import { originId } from '@/xmpp/receiving/messageElement'
import { groupAuthorOf } from '@/xmpp/rooms/groupAuthor'

interface OpenOptions extends DecryptOptions {
  /** The message is read only once: its key isn't kept. */
  readOnce?: boolean
  /** Nobody stores it, see `SealOptions`. */
  passing?: Passing
}

/** How many live messages in a row had no key for this device: the sender has an old device list. Only logged. */
let noKeyStreak = 0

const opened = (text: string): Opened => (text ? { is: 'text', text } : { is: 'nothing' })
const closed = (why: Closed['why'], hint: string): Closed => ({ is: 'closed', why, hint })

/** A message that is being decrypted. */
interface Opening {
  message: Element
  capture: ReceiveCapture
  element: ReceivedElement
  /** Bare JID; in a group that of the person behind the nick. */
  sender: string
  /** Bare JID of the room or the other person. */
  conversation: string
  /** Where the payload's key is cached after decryption; none without a payload, nor for what is read only once. */
  cacheAddress?: string
  digest?: string
  passing?: Passing
  stamp?: number
  /** Called when the key isn't in the payload-key cache. */
  onUnknownKey?: () => void
  /** Its key may have been used long ago: that it fails says nothing about the session. */
  isOld: boolean
  live: boolean
  trace: (kind: 'info' | 'ok' | 'warn' | 'error', text: string, detail?: string) => void
  finish: (ok: boolean) => void
}

/** Throws `OmemoReceiveCancelled` when the login changed. */
export async function decryptMessage(message: Element, options: OpenOptions = {}): Promise<Opened> {
  const wasReady = isReady()
  const generation = currentGeneration()
  let answer: Opened = { is: 'later' }
  try {
    answer = await openMessage(message, options)
    return answer
  } finally {
    const hadKeys = wasReady && generation === currentGeneration() && isHydratedFor(omemo.account)
    if ((answer.is === 'later' || answer.is === 'closed') && !hadKeys) readAgainSoon(message)
  }
}

async function openMessage(message: Element, options: OpenOptions): Promise<Opened> {
  const { diagnosticId, occasion = 'missed', stamp, readOnce, passing } = options
  const isOld = occasion === 'again' || occasion === 'past'
  const trace: Opening['trace'] = (kind, text, detail) => {
    if (diagnosticId) traceStep(diagnosticId, kind, text, detail)
  }
  const finish = (ok: boolean) => {
    if (diagnosticId) traceFinish(diagnosticId, ok)
  }
  const fail = (answer: Opened, text: string, detail?: string): Opened => {
    trace('error', text, detail)
    finish(false)
    return answer
  }
  if (diagnosticId) traceStart(diagnosticId, 'Расшифровка сообщения (OMEMO)')

  const { deviceId: thisDevice } = omemo
  if (!isReady() || thisDevice === null) return fail({ is: 'later' }, 'Шифрование ещё не готово на этом устройстве.')
  const capture = captureReceiveOperation(thisDevice)
  const { account } = capture
  const element = readEncryptedElement(message, account, thisDevice)
  if (typeof element === 'string') return fail(closed('broken', element), element)
  trace('info', 'Получен конверт OMEMO')

  const from = message.attrs.from ?? ''
  const conversation = bareJid(from)
  const group = message.attrs.type === 'groupchat'
  const sender = group ? groupAuthorOf(message) : conversation
  if (sender === undefined) {
    holdMucStanza(message, { stamp, occasion })
    trace('warn', 'Ждём подтверждённые данные участника группы.')
    log.info('omemo', 'MUC decrypt deferred – sender JID unknown', { fromFull: from })
    return { is: 'later' }
  }
  await hydratePeerIdentityPins(sender)
  capture.check()

  const { senderDevice, ivB64, payloadB64 } = element
  const own = sender === account
  // This device may be missing on its own list when that was first read.
  const isThisDevice = own && senderDevice === thisDevice
  const { reason } = resolveDeviceTrust(sender, senderDevice, { recordUnknown: false })
  if (reason && !isThisDevice && element.keys.length === 0)
    return fail(closed('no key', 'nor would a decision open it'), 'Нет ключа для этого устройства')
  if (reason && !isThisDevice) {
    if (group && !isOld) noteClosedInRoom(conversation)
    return fail(
      closed('decision', approvalHint(reason, own)),
      'Нужна проверка устройства',
      own ? 'Откройте Параметры → Шифрование' : 'Откройте устройства OMEMO собеседника',
    )
  }

  const live = occasion === 'live'
  const begun: Opening = { message, capture, element, sender, conversation, stamp, isOld, live, trace, finish }
  if (isThisDevice && payloadB64 === undefined) {
    finish(true)
    return { is: 'nothing' } // this device's own key exchange, which went to all devices of the account
  }
  const openedWithPage = takeOpened(message)
  if (openedWithPage !== undefined) {
    if (isThisDevice && !group) noteSentElsewhere(message, stamp)
    noteOpened(begun, 'Расшифровано', 'вместе с соседними сообщениями архива')
    return opened(openedWithPage)
  }
  const destination = group ? conversation : bareJid(message.attrs.to) || account
  const context = { sender, senderDevice, destination, group }
  const cacheAddress =
    payloadB64 !== undefined && !readOnce ? await payloadCacheAddress(context, ivB64, payloadB64) : undefined
  const onUnknownKey = () => {
    if (isThisDevice && !group) noteSentElsewhere(message, stamp)
  }
  const opening: Opening = { ...begun, cacheAddress, digest: await messageDigest(message), passing, onUnknownKey }
  const known = await openWithCachedKey(opening)
  if (known !== null) return opened(known)

  if (element.keys.length === 0) {
    const hint = noteNoKey(opening, thisDevice, group)
    const detail = isOld ? 'архив' : 'новое сообщение'
    return fail(closed('no key', hint), 'Нет ключа для этого устройства', detail)
  }
  if (!isOld) noteSenderDevice(sender, senderDevice)
  return openWithOurKeys(opening)
}

function noteOpened({ trace, finish }: Opening, step: string, detail: string): void {
  noKeyStreak = 0
  trace('ok', step, detail)
  finish(true)
}

/**
 * Whether the same ciphertext came before in another message. Its cached key would decrypt it again, where the ratchet
 * would refuse. A live message whose original isn't in the chat is a repeat too: that one lies further up than the page
 * has loaded.
 */
function isRepeat({ message, digest, live, sender, capture, conversation }: Opening, known: CachedPayloadKey): boolean {
  if (known.messageDigest && known.messageDigest !== digest) return true
  if (!live || sender === capture.account) return false
  // Only the id that the digest covers counts, as others can be added to a repeat, and only a message of the same
  // sender, as anybody can use an id again.
  const id = originId(message) ?? message.attrs.id
  const named = id ? findByAnyId(messagesWith(conversation), id) : []
  return !named.some(({ omemoError, authenticatedSender }) => !omemoError && authenticatedSender === sender)
}

/** The text, an empty one for a repeat, or null when the key isn't kept. */
async function openWithCachedKey(opening: Opening): Promise<string | null> {
  const { message, sender, capture, element, cacheAddress, isOld } = opening
  if (!cacheAddress) return null
  let text: string
  try {
    const cached = await workerGetCachedPayloadKey(capture.account, cacheAddress)
    const known = cached ?? (isOld ? await oldTextKey(capture.account, cacheAddress) : null)
    if (!known) {
      opening.onUnknownKey?.()
      return null
    }
    if (sender === capture.account && element.senderDevice === capture.deviceId) noteSentHere(message)
    if (isRepeat(opening, known)) {
      log.warn('omemo', 'text was read before, under another message', { sid: element.senderDevice })
      noteOpened(opening, 'Повтор', 'этот текст уже приходил')
      return ''
    }
    const { keyB64 } = known
    text = await decryptOmemoPayload(fromBase64(keyB64), fromBase64(element.ivB64), fromBase64(element.payloadB64!))
  } catch (error) {
    log.warn('omemo', 'payload-key cache lookup failed', error)
    return null
  } finally {
    capture.check()
  }
  const detail = 'сеанс трогать не пришлось – так читается история после перезапуска'
  noteOpened(opening, 'Открыто сохранённым ключом', detail)
  log.info('omemo', 'decrypt OK (cached payload key)', { sid: element.senderDevice, len: text.length })
  return text
}

const isoStamp = (stamp: number | undefined) => (stamp === undefined ? 'live' : new Date(stamp).toISOString())

/** Answers who could read it. */
function noteNoKey(opening: Opening, thisDevice: number, group: boolean): string {
  const { element, conversation, stamp, isOld } = opening
  const { senderDevice, deviceIds } = element
  if (!isOld) {
    noKeyStreak += 1
    if (!group) noteSenderDevice(conversation, senderDevice)
  }
  log.warn('omemo', isOld ? 'no key for us (history replay)' : 'no key for us - peer has stale device list', {
    from: conversation,
    sid: senderDevice,
    myId: thisDevice,
    rids: deviceIds,
    stamp: isoStamp(stamp),
    streak: noKeyStreak,
  })
  const when = isOld ? `история ${isoStamp(stamp)}` : 'живое'
  return `rid ${thisDevice}, sid ${senderDevice}, ${when}, в конверте rids [${deviceIds.join(', ')}]`
}

async function openWithOurKeys(opening: Opening): Promise<Opened> {
  const { capture, element, sender, conversation, stamp, isOld, live, trace, finish } = opening
  const { senderDevice } = element
  const about = { from: conversation, sid: senderDevice }
  let failure: KeyFailure | undefined
  let onlySpent = true
  let keptSession = false
  let foreignKey = false
  for (const key of element.keys) {
    try {
      return opened(await openKey(opening, key, false))
    } catch (error) {
      capture.check()
      // The same message can come live and from the archive at once: the other copy may have used the key.
      const openedMeanwhile = await openWithCachedKey(opening)
      if (openedMeanwhile !== null) return opened(openedMeanwhile)
      failure = classifyKeyFailure(error, isOld)
      const { broken, outOfRange, spent, text } = failure
      foreignKey ||= failure.foreignKey
      if (key.prekey || !spent) onlySpent = false
      if (isOld && (outOfRange || (key.prekey && broken))) {
        keptSession = true
        const details = { ...about, prekey: key.prekey, stamp: isoStamp(stamp), err: text }
        log.info('omemo', 'history replay: decrypt failed, live session kept', details)
      } else if (key.prekey && broken) {
        const retried = await retryOnFreshSession(opening, key, text)
        if (retried !== null) return opened(retried)
      }
      log.warn('omemo', 'decrypt try failed', { ...about, prekey: key.prekey, err: text })
    }
  }

  if (foreignKey) {
    log.warn('omemo', 'sent with another key than that of the device', about)
    trace('error', 'Ключ устройства изменился')
    finish(false)
    return closed('decision', approvalHint('identity_changed', sender === capture.account))
  }
  if (sender !== conversation) renewAuthorSession({ room: conversation, author: sender, device: senderDevice, live })
  const alreadyRead = onlySpent || keptSession
  const { hint, known } = failureHint(failure!, alreadyRead, senderDevice)
  trace('error', 'Расшифровать не вышло', known ? hint : 'ошибка обработки конверта')
  finish(false)
  if (alreadyRead)
    log.warn('omemo', 'decrypt skipped (key already spent, MAM replay)', { ...about, stamp: isoStamp(stamp) })
  else log.error('omemo', 'decrypt failed', { ...about, err: failure!.text })
  resetDeadWorker()
  return closed(alreadyRead ? 'read before' : 'broken', hint)
}

/**
 * The peer may have lost its session: if the message can be decrypted as the start of a new one, that replaces ours.
 */
async function retryOnFreshSession(opening: Opening, key: KeyForUs, firstError: string): Promise<string | null> {
  const about = { from: opening.conversation, sid: opening.element.senderDevice }
  try {
    const text = await openKey(opening, key, true)
    log.info('omemo', 'prekey retry on fresh session OK - session replaced', about)
    return text
  } catch (error) {
    opening.capture.check()
    log.warn('omemo', 'prekey retry failed - previous session kept', { ...about, err: firstError, retryErr: error })
    return null
  }
}

async function openKey(opening: Opening, { prekey, bodyB64 }: KeyForUs, fresh: boolean): Promise<string> {
  const { capture, element, sender, conversation, cacheAddress, stamp: sentAt } = opening
  const { account } = capture
  const { senderDevice, ivB64, payloadB64 } = element
  const about = { from: conversation, sid: senderDevice }
  capture.check()
  let text = ''
  if (payloadB64 === undefined) {
    if (fresh) await workerDecryptPreKeyFresh(account, sender, senderDevice, bodyB64)
    else await workerDecryptKey(account, sender, senderDevice, bodyB64, prekey, sentAt)
  } else {
    const { digest: messageDigest, passing } = opening
    const payload = { ivB64, payloadB64, hash: cacheAddress, messageDigest, passing: Boolean(passing), sentAt }
    const decryptSignal = passing === 'often' ? workerDecryptOften : workerDecryptSignal
    const decrypt = cacheAddress ? workerDecryptPayload : decryptSignal
    text = (await decrypt(account, sender, senderDevice, bodyB64, prekey, payload, fresh)).text
  }
  if (prekey) notePreKeyUsed()
  capture.check()
  resolveDeviceTrust(sender, senderDevice) // remembered only now: made-up device ids would fill the storage
  expectNewPins(sender)
  if (payloadB64 === undefined) {
    noKeyStreak = 0
    opening.finish(true)
    log.info('omemo', 'key-transport OK', about)
    return ''
  }
  noteOpened(opening, 'Расшифровано', prekey ? 'первое сообщение (prekey)' : 'текущий ключ')
  log.info('omemo', 'decrypt OK', { ...about, len: text.length, prekey })
  return text
}
