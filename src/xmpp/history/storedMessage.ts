import { isRecord } from '@/core/json'
import type { ChatMessage } from '@/core/session/chatMessage'

export type Chats = Readonly<Record<string, ChatMessage[]>>

type Check = (value: unknown) => boolean

const isText: Check = (value) => typeof value === 'string'
const isNumber: Check = (value) => typeof value === 'number' && Number.isFinite(value)
const isFlag: Check = (value) => typeof value === 'boolean'
const isTrue: Check = (value) => value === true
const isListOf =
  (check: Check): Check =>
  (value) =>
    Array.isArray(value) && value.every(check)
const isOneOf =
  (...values: string[]): Check =>
  (value) =>
    typeof value === 'string' && values.includes(value)

const NEEDED = {
  id: isText,
  from: isText,
  to: isText,
  body: isText,
  ts: isNumber,
  mine: isFlag,
} satisfies Partial<Record<keyof ChatMessage, Check>>

const OPTIONAL: Record<Exclude<keyof ChatMessage, keyof typeof NEEDED>, Check> = {
  place: isNumber,
  mediaKind: isOneOf('text', 'image', 'video', 'audio', 'file', 'sticker', 'videonote'),
  mediaUrl: isText,
  fileName: isText,
  fileSize: isNumber,
  mime: isText,
  encrypted: isFlag,
  omemoError: isFlag,
  cabinInvite: (value) => isRecord(value) && isText(value.room) && isNumber(value.issuedAt),
  omemoTrustHelp: isTrue,
  authenticatedSender: isText,
  senderDevice: isNumber,
  readers: isListOf(isNumber),
  expectedSender: isText,
  receipt: isOneOf('failed', 'sending', 'sent', 'delivered', 'displayed'),
  sendError: isText,
  returned: isTrue,
  replyToId: isText,
  replyToFrom: isText,
  replyToBody: isText,
  mucNick: isText,
  stanzaIds: isListOf((value) => isRecord(value) && isText(value.by) && isText(value.id)),
  originId: isText,
  reactions: (value) => isRecord(value) && Object.values(value).every(isListOf(isText)),
  reactedAt: (value) => isRecord(value) && Object.values(value).every(isNumber),
  readBy: isListOf(isText),
  edited: isTrue,
  editedAt: isNumber,
  takenEdits: isListOf(isText),
  retracted: isTrue,
  fromArchive: isTrue,
  recoveryRequest: (value) =>
    isRecord(value) &&
    isNumber(value.requestedAt) &&
    isNumber(value.expiresAt) &&
    isOneOf('waiting', 'failed')(value.state),
  cryptoProtocol: isOneOf('signal-chat', 'signal-preview'),
  callEvent: isOneOf('missed', 'no-answer', 'offer'),
}

const NEEDED_CHECKS = Object.entries(NEEDED)
const OPTIONAL_CHECKS = new Map<string, Check>(Object.entries(OPTIONAL))

/** The message in a stored record, without what is damaged in it; none when it isn't one any more. */
function readMessage(value: unknown): ChatMessage | undefined {
  if (!isRecord(value) || !NEEDED_CHECKS.every(([field, check]) => check(value[field]))) return undefined
  let message = value
  // Tens of thousands pass here at every start: an intact one is neither copied nor checked for fields that it doesn't
  // have.
  for (const field in value) {
    if (value[field] === undefined || OPTIONAL_CHECKS.get(field)?.(value[field]) !== false) continue
    const { [field]: _damaged, ...others } = message
    message = others
  }
  return message as unknown as ChatMessage
}

/** The readable messages of a stored chat: one damaged record must not cost the others. */
export const readMessages = (list: unknown): ChatMessage[] =>
  Array.isArray(list) ? list.map(readMessage).filter((message) => message !== undefined) : []
