import { bareJid, conversationKey } from '@/core/jid'
import { log } from '@/core/log/logger'
import { platformBridge } from '@/core/platform/bridgeTypes'
import {
  encodeRecoveryReplacement,
  encodeRecoveryRequest,
  isValidMessageId,
  type RecoveryContent,
  type RecoveryReplacement,
  strictBareJid,
} from '@/core/protocol/recoveryPayload'
import { isSignalModeMessage } from '@/core/protocol/signalIds'
import type { ChatMessage, RecoveryRequest } from '@/core/session/chatMessage'
import { isRoom } from '@/core/session/contact'
import { contactOf } from '@/core/session/contactOf'
import { deletedWith } from '@/core/session/deletedHere'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { wait } from '@/core/wait'
import { encryptMessage } from '@/crypto/manager/encryptMessage'
import { getRepairPhase, maybeAutoRepair } from '@/crypto/manager/omemoManager'
import { canEncrypt } from '@/crypto/manager/readiness'
import {
  type Authorization,
  findAuthorization,
  RECOVERY_VALID_MS,
  removeAuthorization,
  requestOf,
  shellKeepsHistory,
  storeAuthorization,
} from '@/crypto/recovery/authorizations'
import { ATTEMPT_PAUSE_MS, RecoveryRateLimiter } from '@/crypto/recovery/rateLimiter'
import {
  findUndecryptedIncoming,
  getMessageRecoveryState,
  hasMessageRecoveryAuthorization,
  markRecoveryRequest,
  noteAccepted,
  recoveryReceiptHash,
  requestToRepeat,
  selectRecoverableMessage,
} from '@/crypto/recovery/recoveryState'
import { verifiedDevice, wasOffList } from '@/crypto/trust/deviceTrust'
import { encodeMessageAction } from '@/xmpp/actions/messageActionPayload'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { getLocalJid, getXmpp } from '@/xmpp/client/sessionRuntime'
import { waitForLocalHistory } from '@/xmpp/history/localHistory'

const WAIT_MS = 20_000
const MAX_RUNNING = 256

/** Increases when the account changes: work begun before then has no effect. */
let generation = 0
const running = new Map<string, Promise<boolean>>()
const asking = new RecoveryRateLimiter()
/** Some answers go to lost keys. */
const answering = new RecoveryRateLimiter(6)

export const getMessageRecoveryGeneration = (): number => generation

export function resetMessageRecoveryOperations(): void {
  generation += 1
  running.clear()
  asking.reset()
  answering.reset()
}

/** True once the stored messages are loaded, or when the shell keeps none. */
export const waitForMessageRecoveryHistory = (): Promise<boolean> => waitForLocalHistory(WAIT_MS)

/** The two people and the connection that an exchange began under. */
interface Exchange {
  account: string
  peer: string
  xmpp: XmppClient
  isCurrent: () => boolean
}

/** None with oneself or in a room. */
function beginExchange(peerJid: string): Exchange | null {
  const began = generation
  const xmpp = getXmpp()
  const account = bareJid(getLocalJid())
  const signedIn = bareJid(useSession.getState().jid)
  const peer = strictBareJid(peerJid)
  const contact = contactOf(peer ?? '')
  if (!xmpp || !account || account !== signedIn || !peer || peer === account || (contact && isRoom(contact)))
    return null
  const isCurrent = () =>
    generation === began &&
    getXmpp() === xmpp &&
    bareJid(getLocalJid()) === account &&
    bareJid(useSession.getState().jid) === account
  return { account, peer, xmpp, isCurrent }
}

const historyIsThere = async ({ isCurrent }: Exchange) => (await waitForMessageRecoveryHistory()) && isCurrent()

const settled = (flow: Promise<boolean>, name: string): Promise<boolean> =>
  flow.catch((error: unknown) => {
    log.warn('omemo', name, error)
    return false
  })

const send = ({ xmpp, peer }: Exchange, id: string, elements: Element[]): Promise<void> =>
  xmpp.send(xml('message', { to: peer, type: 'chat', id }, ...elements))

/** Asks the sender to send a message again that couldn't be decrypted. True when the request is on its way. */
export function requestMessageRecovery(peerJid: string, messageId: string): Promise<boolean> {
  const exchange = beginExchange(peerJid)
  if (!exchange || !isValidMessageId(messageId)) return Promise.resolve(false)
  const key = JSON.stringify([exchange.account, exchange.peer, messageId])
  const other = running.get(key)
  if (other) return other
  if (running.size >= MAX_RUNNING) return Promise.resolve(false)
  const request = settled(ask(exchange, messageId), 'message recovery request failed').finally(() => {
    if (running.get(key) === request) running.delete(key)
  })
  running.set(key, request)
  return request
}

async function ask(exchange: Exchange, messageId: string): Promise<boolean> {
  const { account, peer, isCurrent } = exchange
  if (!(await historyIsThere(exchange))) return false
  const findFailed = () => findUndecryptedIncoming(account, peer, messageId, messagesWith(peer))
  const unread = findFailed()
  if (!unread) return false
  const isWaiting = getMessageRecoveryState(unread) === 'waiting'
  const repeated = isWaiting ? requestToRepeat(unread) : undefined
  if (isWaiting && !repeated) return true
  // A request that can't be encrypted now mustn't use up the minute's limit.
  if (!canEncrypt() || !asking.claim(account, peer, messageId)) return false
  if (!(await sessionsWork(peer)) || !isCurrent()) return false
  const sealed = await encryptMessage(peer, encodeRecoveryRequest(messageId), { readOnce: true, readers: 'all' })
  const failed = findFailed()
  if (!sealed.ok || !isCurrent() || !failed) return false

  const earlier = repeated && findAuthorization(account, peer, messageId)
  const requestedAt = Date.now()
  const expiresAt = repeated?.expiresAt ?? requestedAt + RECOVERY_VALID_MS
  const request: RecoveryRequest = { requestedAt, expiresAt, state: 'waiting' }
  const stillHolds = () => findFailed()?.recoveryRequest?.requestedAt === requestedAt
  markRecoveryRequest(peer, failed, request)
  try {
    // Stored first: after a reload, the answer to an unknown request would be refused.
    const kept = await keepRequest(exchange, messageId, failed, request)
    if (kept && isCurrent() && stillHolds()) {
      await send(exchange, `omrec-${crypto.randomUUID()}`, sealed.elements)
      return isCurrent()
    }
  } catch (error) {
    log.warn('omemo', 'message recovery request failed', error)
  }
  const record = findAuthorization(account, peer, messageId)
  if (record?.responseHash && record.requestedAt === requestedAt) return false
  const marked = findFailed()
  // An answer to the earlier request may still come.
  if (marked && stillHolds()) markRecoveryRequest(peer, marked, repeated ?? { ...request, state: 'failed' })
  if (earlier) storeAuthorization(account, earlier)
  else if (record) removeAuthorization(account, peer, [messageId])
  return false
}

/** A request needs a session that works in both directions. */
async function sessionsWork(peer: string): Promise<boolean> {
  if (getRepairPhase(peer) === 'ok') return true
  const timeout = new Promise<null>((resolve) => setTimeout(resolve, WAIT_MS, null))
  const repaired = await Promise.race([maybeAutoRepair(peer), timeout])
  return repaired?.ok === true || getRepairPhase(peer) === 'ok'
}

async function keepRequest(
  exchange: Exchange,
  messageId: string,
  failed: ChatMessage,
  request: RecoveryRequest,
): Promise<boolean> {
  const { account, peer } = exchange
  if (!shellKeepsHistory())
    return storeAuthorization(account, {
      peer,
      messageId,
      requestedAt: request.requestedAt,
      expiresAt: request.expiresAt,
      ts: failed.ts,
      place: failed.place,
    })
  const messages = messagesWith(peer).filter((message) => !isSignalModeMessage(message))
  const answer = await platformBridge()?.historyPut?.(account, conversationKey(account, peer), messages)
  return answer?.ok === true
}

/** Sends a message again to the person it was for, if the user knows the device that asks. */
export function handleRecoveryRequest(peerJid: string, content: RecoveryContent, device = 0): Promise<boolean> {
  const exchange = beginExchange(peerJid)
  if (!exchange || content.type !== 'request' || !verifiedDevice(exchange.peer, device)) return Promise.resolve(false)
  return settled(answer(exchange, content.messageId, device), 'message recovery answer failed')
}

/** Messages that were asked for again right after an answer. */
const askedAgain = new Set<string>()

/** The first request may be days old, and its answer go to keys that are lost since: the last one gets another. */
async function pauseOnce(message: string): Promise<boolean> {
  if (askedAgain.has(message) || askedAgain.size >= MAX_RUNNING) return false
  askedAgain.add(message)
  await wait(ATTEMPT_PAUSE_MS)
  return askedAgain.delete(message)
}

async function answer(exchange: Exchange, messageId: string, device: number): Promise<boolean> {
  const { account, peer, isCurrent } = exchange
  if (!(await historyIsThere(exchange))) return false
  const mayAnswer = () => isCurrent() && answering.claim(account, peer, messageId)
  if (!mayAnswer() && !((await pauseOnce(`${peer} ${messageId}`)) && mayAnswer())) return false
  const said = findSaid(exchange, messageId)
  if (!said) return false
  // The device gets no message that was written while it was off its owner's list: it may be stolen. When another own
  // device wrote it, this one may have been off the list itself.
  const { id, text, message } = said
  const times = message ? [message.ts, message.editedAt ?? message.ts] : []
  const isLeftOut = (other: number) =>
    times.some((ts) => wasOffList(peer, other, ts)) || message?.readers?.includes(other) === false
  if (isLeftOut(device)) return false
  const sealed = await encryptMessage(peer, text, { isLeftOut })
  // The archive may have been read again meanwhile, which replaces the record by one that says the same.
  if (!sealed.ok || !isCurrent() || findSaid(exchange, messageId)?.text !== text) return false
  await send(exchange, id, sealed.elements)
  return isCurrent()
}

interface Said {
  /** Under which the answer goes. */
  id: string
  text: string
  /** Whose words it has; none for a deletion. */
  message?: ChatMessage
}

/**
 * What answers the request. The id may also be that of an edit or a deletion: that is made once more under its own id, an
 * edit with the newest words.
 */
function findSaid(exchange: Exchange, id: string): Said | undefined {
  const { account, peer } = exchange
  const list = messagesWith(peer)
  const changed = list.find(({ mine, takenEdits }) => mine && takenEdits?.includes(id))
  const message = selectRecoverableMessage(account, peer, changed?.id ?? id, list)
  if (message && !changed)
    return {
      id: `omrep-${crypto.randomUUID()}`,
      text: encodeRecoveryReplacement(replacementOf(exchange, id, message)),
      message,
    }
  // This device may have missed newer words: another one has them.
  if (message && list.some((other) => other.mine && other.omemoError && other.id.startsWith('ed'))) return undefined
  if (message)
    return { id, text: encodeMessageAction({ v: 1, kind: 'edit', targetId: message.id, body: message.body }), message }
  const targetId = changed ? changed.retracted && changed.id : deletedWith(account, peer, id)
  return targetId ? { id, text: encodeMessageAction({ v: 1, kind: 'retract', targetId }) } : undefined
}

function replacementOf({ account, peer }: Exchange, messageId: string, message: ChatMessage): RecoveryReplacement {
  const { body, mediaKind = 'text', fileName = '', mime = '', replyToId, replyToBody = '' } = message
  const from = strictBareJid(message.replyToFrom)
  const quotesOneOfUs = isValidMessageId(replyToId) && (from === account || from === peer)
  return {
    type: 'replacement',
    messageId,
    body,
    ...(mediaKind !== 'text' && { media: { name: fileName, mime, kind: mediaKind } }),
    ...(quotesOneOfUs && { reply: { id: replyToId, body: replyToBody, from: from! } }),
  }
}

/** Whether a replacement may take the place of the failed message; it then does so at once. */
export function acceptRecoveryReplacement(peerJid: string, content: RecoveryContent): Promise<boolean> {
  const exchange = beginExchange(peerJid)
  if (!exchange || content.type !== 'replacement') return Promise.resolve(false)
  return settled(accept(exchange, content), 'message recovery replacement refused')
}

async function accept(exchange: Exchange, content: RecoveryReplacement): Promise<boolean> {
  const { account, peer, isCurrent } = exchange
  const { messageId, reply } = content
  if (!(await historyIsThere(exchange))) return false
  const isAuthorized = () => hasMessageRecoveryAuthorization(account, peer, messageId, messagesWith(peer))
  if (!isAuthorized() || (reply && reply.from !== account && reply.from !== peer)) return false

  const findFailed = () => findUndecryptedIncoming(account, peer, messageId, messagesWith(peer))
  if (!shellKeepsHistory()) {
    const record = findAuthorization(account, peer, messageId)
    const responseHash = await recoveryReceiptHash(account, peer, content)
    const now = findAuthorization(account, peer, messageId)
    const sameRequest = record && now && now.requestedAt === record.requestedAt && now.expiresAt === record.expiresAt
    if (!isCurrent() || !isAuthorized() || !sameRequest) return false
    if (now.responseHash && now.responseHash !== responseHash) return false
    if (!storeAuthorization(account, { ...now, responseHash })) return false
    if (!findFailed()) useSession.getState().addMessage(placeholderFor(exchange, now))
  }
  const failed = findFailed()
  if (!failed || getMessageRecoveryState(failed) !== 'waiting') return false
  noteAccepted(markRecoveryRequest(peer, failed))
  return true
}

/** Takes the place of the failed message after a reload, until its text arrives. */
const placeholderFor = ({ account, peer }: Exchange, record: Authorization): ChatMessage => ({
  id: record.messageId,
  from: peer,
  to: account,
  body: '🔒 Сообщение пока не открылось.',
  ts: record.ts ?? record.requestedAt,
  place: record.place,
  mine: false,
  omemoError: true,
  fromArchive: true,
  recoveryRequest: requestOf(record),
})
