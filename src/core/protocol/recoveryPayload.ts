import { isRecord, parseJson } from '@/core/json'
import { signalModeKind } from '@/core/protocol/signalIds'
import type { MediaKind, StanzaId } from '@/core/session/chatMessage'

/** First line of the encrypted messages with which two devices restore one that couldn't be decrypted. */
export const RECOVERY_PREFIX = 'urn:tremzor:message-recovery:1\n'
const MAX_PAYLOAD = 262_144

export interface RecoveryRequestContent {
  type: 'request'
  messageId: string
}
export interface RecoveryReplacement {
  type: 'replacement'
  messageId: string
  body: string
  media?: { name: string; mime: string; kind: MediaKind }
  reply?: { id: string; body: string; from: string }
}
export type RecoveryContent = RecoveryRequestContent | RecoveryReplacement

const MEDIA_KINDS: readonly unknown[] = ['text', 'image', 'video', 'audio', 'file', 'sticker', 'videonote']
const BLANK_OR_CONTROL = /[\s\p{Cc}]/u

/** Whether a text stays within that many UTF-8 bytes, which are never fewer than its characters. */
export const fitsBytes = (text: unknown, max: number): text is string =>
  typeof text === 'string' &&
  text.length <= max &&
  (text.length * 3 <= max || new TextEncoder().encode(text).length <= max)

export const isValidMessageId = (id: unknown): id is string =>
  typeof id === 'string' && id.length > 0 && id.length <= 256 && !BLANK_OR_CONTROL.test(id)

/** The bare form of what is beyond doubt a person's address; undefined for anything else. */
export function strictBareJid(jid: unknown): string | undefined {
  if (typeof jid !== 'string' || jid.length > 3071) return undefined
  const bare = jid.split('/', 1)[0]!.toLowerCase()
  const [local, domain, ...rest] = bare.split('@')
  return local && domain && !rest.length && !BLANK_OR_CONTROL.test(bare) ? bare : undefined
}

/** The shell keeps the messages of the Signal mode, so nobody can restore them. */
const isRecoverableId = (id: unknown): id is string => isValidMessageId(id) && !signalModeKind(id)

/** The fields of a plain record that has no others. */
function onlyFields<K extends string>(value: unknown, ...names: K[]): Partial<Record<K, unknown>> | undefined {
  if (!isRecord(value)) return undefined
  const known = Object.entries(value).every(([key, field]) => field === undefined || names.includes(key as K))
  return known ? (value as Partial<Record<K, unknown>>) : undefined
}

function checkMedia(value: unknown): RecoveryReplacement['media'] {
  const { name, mime, kind } = onlyFields(value, 'name', 'mime', 'kind') ?? {}
  if (!fitsBytes(name, 1024) || !fitsBytes(mime, 255) || !MEDIA_KINDS.includes(kind)) return undefined
  return { name, mime, kind: kind as MediaKind }
}

function checkReply(value: unknown): RecoveryReplacement['reply'] {
  const { id, body, from } = onlyFields(value, 'id', 'body', 'from') ?? {}
  if (!isRecoverableId(id) || !fitsBytes(body, 4096) || !from || strictBareJid(from) !== from) return undefined
  return { id, body, from: from as string }
}

function checkContent(value: unknown): RecoveryContent | undefined {
  const content = onlyFields(value, 'type', 'messageId', 'body', 'media', 'reply')
  if (!content || !isRecoverableId(content.messageId)) return undefined
  const { type, messageId, body } = content
  if (type === 'request') return onlyFields(value, 'type', 'messageId') && { type, messageId }
  if (type !== 'replacement' || !body || !fitsBytes(body, 65_536)) return undefined
  const media = checkMedia(content.media)
  const reply = checkReply(content.reply)
  if ((content.media !== undefined && !media) || (content.reply !== undefined && !reply)) return undefined
  return { type, messageId, body, ...(media && { media }), ...(reply && { reply }) }
}

export function readRecoveryContent(text: string): RecoveryContent | null {
  if (!text.startsWith(RECOVERY_PREFIX) || !fitsBytes(text, MAX_PAYLOAD)) return null
  return checkContent(parseJson(text.slice(RECOVERY_PREFIX.length))) ?? null
}

function encode(content: RecoveryContent): string {
  const checked = checkContent(content)
  if (!checked) throw new Error('OMEMO_RECOVERY_INVALID_CONTENT')
  const text = RECOVERY_PREFIX + JSON.stringify(checked)
  if (!fitsBytes(text, MAX_PAYLOAD)) throw new Error('OMEMO_RECOVERY_TOO_LARGE')
  return text
}

export const encodeRecoveryRequest = (messageId: string): string => encode({ type: 'request', messageId })
export const encodeRecoveryReplacement = (content: RecoveryReplacement): string => encode(content)

const RECOVERY_ID = /^om(rec|rep)-[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i

/** What the ids of a message say about its part in a recovery. */
export function recoveryKind(message: {
  id?: string
  originId?: string
  stanzaIds?: readonly StanzaId[]
}): RecoveryContent['type'] | undefined {
  for (const id of [message.id, message.originId, ...(message.stanzaIds ?? []).map((stanza) => stanza.id)]) {
    const kind = RECOVERY_ID.exec(id ?? '')?.[1]?.toLowerCase()
    if (kind) return kind === 'rec' ? 'request' : 'replacement'
  }
  return undefined
}
