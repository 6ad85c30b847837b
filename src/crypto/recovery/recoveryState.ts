import { toHex } from '@/core/bytes'
import { bareJid } from '@/core/jid'
import { inOneChange } from '@/core/observableStore'
import {
  isValidMessageId,
  type RecoveryReplacement,
  RECOVERY_PREFIX,
  strictBareJid,
} from '@/core/protocol/recoveryPayload'
import { isSignalModeMessage } from '@/core/protocol/signalIds'
import type { ChatMessage, RecoveryRequest } from '@/core/session/chatMessage'
import { openConversation } from '@/core/session/conversation'
import { findByAnyId, replaceMessage } from '@/core/session/messageIndex'
import { useSession } from '@/core/session/sessionStore'
import {
  findAuthorization,
  RECOVERY_VALID_MS,
  removeOpenAuthorizations,
  requestOf,
  shellKeepsHistory,
} from '@/crypto/recovery/authorizations'
import { isRefusedWriting } from '@/crypto/trust/deviceTrust'

type MessageRecoveryState = 'idle' | 'waiting' | 'expired' | 'failed'

/** Failed messages whose replacement was accepted and is about to take their place. */
const accepted = new WeakSet<ChatMessage>()
export const noteAccepted = (message: ChatMessage): void => void accepted.add(message)

/** The message with that id, if there is only one: otherwise another message's text could come back. */
function findOnly(messages: readonly ChatMessage[], id: string): ChatMessage | undefined {
  const found = findByAnyId(messages, id)
  return found.length === 1 ? found[0] : undefined
}

/** The message with that id, if it came from the peer and couldn't be decrypted. */
export function findUndecryptedIncoming(
  account: string,
  peer: string,
  messageId: string,
  messages: readonly ChatMessage[],
): ChatMessage | undefined {
  const message = findOnly(messages, messageId)
  const matches =
    message?.omemoError &&
    !message.mine &&
    !message.retracted &&
    !message.mucNick &&
    bareJid(message.from) === peer &&
    bareJid(message.to) === account
  return matches ? message : undefined
}

/**
 * The message with that id, if this account sent it to the peer and may send it again. What a refused device wrote in
 * the user's name would come from this one, whom the peer trusts.
 */
export function selectRecoverableMessage(
  account: string,
  peer: string,
  messageId: string,
  messages: readonly ChatMessage[],
): ChatMessage | undefined {
  const message = findOnly(messages, messageId)
  const matches =
    message?.mine &&
    bareJid(message.from) === account &&
    bareJid(message.to) === peer &&
    message.receipt !== 'sending' &&
    message.receipt !== 'failed' &&
    !message.retracted &&
    !message.omemoError &&
    !message.mucNick &&
    !message.callEvent &&
    message.body !== '' &&
    !message.body.startsWith(RECOVERY_PREFIX) &&
    !isSignalModeMessage(message) &&
    !isRefusedWriting(account, message.senderDevice, message.ts)
  return matches ? message : undefined
}

/** Sets or removes the state of a failed message's request; answers the new record. */
export function markRecoveryRequest(peer: string, message: ChatMessage, request?: RecoveryRequest): ChatMessage {
  const chat = openConversation(useSession.setState, useSession.getState, peer)
  const marked = { ...message, recoveryRequest: request }
  chat?.store(replaceMessage(chat.list, message, marked))
  return marked
}

/** New keys are in use, and make their own requests: answers to the old ones won't come. */
export function forgetOpenRequests(account: string): void {
  removeOpenAuthorizations(account)
  inOneChange(() => {
    for (const message of Object.values(useSession.getState().messages).flat())
      if (message.recoveryRequest?.state === 'waiting') markRecoveryRequest(bareJid(message.from), message)
  })
}

/** What this device remembers of having requested the message; `answered` once a replacement was accepted. */
function requestFor(message: ChatMessage): RecoveryRequest | 'answered' | undefined {
  const { recoveryRequest: request, mine, retracted, mucNick } = message
  if (shellKeepsHistory() || mine || retracted || mucNick || request?.state === 'failed') return request
  const record = findAuthorization(bareJid(message.to), bareJid(message.from), message.id)
  if (!record) return request
  return record.responseHash ? 'answered' : requestOf(record)
}

/** The state of the request to send the message again. */
export function getMessageRecoveryState(message: ChatMessage): MessageRecoveryState {
  if (!message.omemoError || accepted.has(message)) return 'idle'
  const request = requestFor(message)
  if (!request) return 'idle'
  if (request === 'answered') return 'waiting'
  if (request.state === 'failed') return 'failed'
  const { requestedAt, expiresAt } = request
  const valid = requestedAt < expiresAt && expiresAt - requestedAt <= RECOVERY_VALID_MS
  return valid && Date.now() < expiresAt ? 'waiting' : 'expired'
}

const FIRST_REPEAT_MS = 5 * 60_000

/**
 * The request to repeat for a message, once its time has come: the other side silently refuses requests beyond its
 * limit. Each pause is as long as all before it, since whoever is away finds every request when he is back.
 */
export function requestToRepeat(message: ChatMessage): RecoveryRequest | undefined {
  const request = requestFor(message)
  if (!request || request === 'answered') return undefined
  const { requestedAt, expiresAt } = request
  const firstAt = expiresAt - RECOVERY_VALID_MS
  return Date.now() - requestedAt >= Math.max(FIRST_REPEAT_MS, requestedAt - firstAt) ? request : undefined
}

/** Whether a replacement for the message would be accepted now. */
export function hasMessageRecoveryAuthorization(
  account: string,
  peerJid: string,
  messageId: string,
  messages: readonly ChatMessage[],
): boolean {
  const peer = strictBareJid(peerJid)
  if (!peer || !isValidMessageId(messageId) || peer === account || strictBareJid(account) !== account) return false
  const isRecorded = () => findAuthorization(account, peer, messageId) !== undefined
  const failed = findUndecryptedIncoming(account, peer, messageId, messages)
  if (failed) return getMessageRecoveryState(failed) === 'waiting' && (shellKeepsHistory() || isRecorded())
  return findByAnyId(messages, messageId).length === 0 && !shellKeepsHistory() && isRecorded()
}

/** Tells whether a replacement is the one that was accepted before. */
export async function recoveryReceiptHash(
  account: string,
  peer: string,
  content: RecoveryReplacement,
): Promise<string> {
  const { messageId, body, media, reply } = content
  const parts = [
    'tremzor-recovery-receipt-v1',
    account,
    peer,
    messageId,
    body,
    media ? [media.name, media.mime, media.kind] : null,
    reply ? [reply.id, reply.body, reply.from] : null,
  ]
  return toHex(new Uint8Array(await crypto.subtle.digest('SHA-256', new TextEncoder().encode(JSON.stringify(parts)))))
}
