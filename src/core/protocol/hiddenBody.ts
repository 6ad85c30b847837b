import { parseJson } from '@/core/json'
import { NS } from '@/core/namespaces'
import { isValidControlPayload } from '@/core/protocol/controlPayload'
import { fitsBytes, readRecoveryContent, RECOVERY_PREFIX, recoveryKind } from '@/core/protocol/recoveryPayload'
import type { ChatMessage } from '@/core/session/chatMessage'

export const MESSAGE_ACTION_PREFIX = 'urn:tremzor:message-action:1\n'

/** First lines of decrypted messages that are meant for the program. */
export const HIDDEN_BODY_PREFIXES = [RECOVERY_PREFIX, MESSAGE_ACTION_PREFIX, `${NS.ROOM_INVITE}\n`] as const

const MAX_PAYLOAD = 262_144

type HiddenBodyContext = Partial<Pick<ChatMessage, 'id' | 'originId' | 'stanzaIds' | 'encrypted' | 'omemoError'>>

/** Whether a message's text is a payload for the program, which never shows as something that was said. */
export function isHiddenProtocolBody(text: unknown, context: HiddenBodyContext = {}): boolean {
  if (typeof text !== 'string') return false
  if (HIDDEN_BODY_PREFIXES.some((prefix) => text.startsWith(prefix))) return true
  const mayBeJson = /^\s*\{/.test(text)
  if (!mayBeJson && !context.omemoError) return false // nearly every text ends here
  const recovery = recoveryKind(context)
  if (recovery && context.omemoError) return true
  if (!mayBeJson || !fitsBytes(text, MAX_PAYLOAD)) return false
  if (isValidControlPayload(parseJson(text))) return true
  return Boolean(recovery && context.encrypted && readRecoveryContent(RECOVERY_PREFIX + text)?.type === recovery)
}

export const isHiddenMessage = (message: ChatMessage): boolean => isHiddenProtocolBody(message.body, message)

/** The same list when it has none of them. */
export function withoutHiddenMessages<T extends readonly ChatMessage[]>(messages: T): T | ChatMessage[] {
  return messages.some(isHiddenMessage) ? messages.filter((message) => !isHiddenMessage(message)) : messages
}
