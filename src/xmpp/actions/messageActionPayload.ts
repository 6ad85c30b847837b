import { MAX_ID_LENGTH } from '@/core/incomingBounds'
import { isRecord } from '@/core/json'
import { MESSAGE_ACTION_PREFIX } from '@/core/protocol/hiddenBody'

/** An edit or a retraction of one's own message, as it is sent inside an encrypted one. */
export type MessageAction =
  | { v: 1; kind: 'edit'; targetId: string; body: string }
  | { v: 1; kind: 'retract'; targetId: string }

const MAX_ACTION = 131_072

function isMessageAction(value: unknown): value is MessageAction {
  if (!isRecord(value)) return false
  const { v, kind, targetId, body, ...others } = value
  if (v !== 1 || Object.keys(others).length > 0) return false
  if (typeof targetId !== 'string' || !targetId || targetId.length > MAX_ID_LENGTH) return false
  return kind === 'edit' ? typeof body === 'string' && body.trim() !== '' : kind === 'retract' && !('body' in value)
}

/** Nothing for an ordinary text; throws for an action that breaks its rules. */
export function parseMessageAction(text: string): MessageAction | undefined {
  if (!text.startsWith(MESSAGE_ACTION_PREFIX)) return undefined
  if (text.length > MAX_ACTION) throw new Error('Message action is too large')
  const value: unknown = JSON.parse(text.slice(MESSAGE_ACTION_PREFIX.length))
  if (!isMessageAction(value)) throw new Error('Invalid message action')
  return value
}

export function encodeMessageAction(action: MessageAction): string {
  const text = MESSAGE_ACTION_PREFIX + JSON.stringify(action)
  parseMessageAction(text)
  return text
}
