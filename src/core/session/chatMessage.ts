import { conversationKey } from '@/core/jid'

export type MediaKind = 'text' | 'image' | 'video' | 'audio' | 'file' | 'sticker' | 'videonote'

/** In rising order; a missing receipt counts as "sent". */
export type Receipt = 'failed' | 'sending' | 'sent' | 'delivered' | 'displayed'

export interface StanzaId {
  /** Who assigned it: the account's server or the room. */
  by: string
  id: string
}

export interface RecoveryRequest {
  requestedAt: number
  expiresAt: number
  state: 'waiting' | 'failed'
}

/** One message of a conversation. Records are replaced, never edited. */
export interface ChatMessage {
  id: string
  /** Bare JID of the sender; for room messages the room, or the account for its own. */
  from: string
  /** Bare JID of the recipient, or the room. */
  to: string
  body: string
  /** Milliseconds. */
  ts: number
  /** Where it stands in its chat; see `messagePlaces.ts`. Records of earlier versions have none. */
  place?: number
  mine: boolean
  mediaKind?: MediaKind
  mediaUrl?: string
  fileName?: string
  fileSize?: number
  mime?: string
  encrypted?: boolean
  omemoError?: boolean
  cabinInvite?: { room: string; issuedAt: number }
  omemoTrustHelp?: true
  /** The sender that decryption proved. */
  authenticatedSender?: string
  /** The device that wrote it, where the message came encrypted; also another one of the own account. */
  senderDevice?: number
  /** Which devices it was encrypted for, where another own device wrote it to one person. */
  readers?: readonly number[]
  /** Of a group's text without a proven sender: whose the room said the nick was. Only his copy may take its place. */
  expectedSender?: string
  receipt?: Receipt
  sendError?: string
  /** It failed because a server or the room gave it back. The own archive holds it all the same. */
  returned?: true
  replyToId?: string
  replyToFrom?: string
  replyToBody?: string
  mucNick?: string
  stanzaIds?: StanzaId[]
  originId?: string
  /** By emoji: who chose it. */
  reactions?: Record<string, string[]>
  /** When each person last changed his reactions, also where he took all of them back. Earlier versions don't tell. */
  reactedAt?: Record<string, number>
  /** Nicks of room members who displayed it. */
  readBy?: string[]
  edited?: true
  /** When the edit was made whose words it has. Earlier versions don't tell. */
  editedAt?: number
  /** Ids of the last edits, and of what took the message back. */
  takenEdits?: string[]
  retracted?: true
  fromArchive?: true
  recoveryRequest?: RecoveryRequest
  cryptoProtocol?: 'signal-chat' | 'signal-preview'
  /** A line about a call, or about something else that was offered in vain. */
  callEvent?: 'missed' | 'no-answer' | 'offer'
}

/** The person behind a nick: proven, or as the room said when the text came. The nick may be somebody else's by now. */
export const writerOf = ({ authenticatedSender, expectedSender }: Partial<ChatMessage>): string | undefined =>
  authenticatedSender ?? expectedSender

/** What somebody in a group writes to the user alone. Encryption then proves no more than the group. */
export const isWhisper = ({
  mucNick,
  mine,
  from,
  to,
}: Pick<ChatMessage, 'mucNick' | 'mine' | 'from' | 'to'>): boolean => Boolean(mucNick) && !mine && from !== to

/** What was said, in contrast to who said it, when, and what became of it since. */
const isSaid = {
  id: false,
  from: false,
  to: false,
  body: true,
  ts: false,
  place: false,
  mine: false,
  mediaKind: true,
  mediaUrl: true,
  fileName: true,
  fileSize: true,
  mime: true,
  encrypted: false,
  omemoError: false,
  cabinInvite: true,
  omemoTrustHelp: false,
  authenticatedSender: false,
  senderDevice: false,
  readers: false,
  expectedSender: false,
  receipt: false,
  sendError: false,
  returned: false,
  replyToId: true,
  replyToFrom: true,
  replyToBody: true,
  mucNick: false,
  stanzaIds: false,
  originId: false,
  reactions: false,
  reactedAt: false,
  readBy: false,
  edited: false,
  editedAt: false,
  takenEdits: false,
  retracted: false,
  fromArchive: false,
  recoveryRequest: false,
  cryptoProtocol: false,
  callEvent: false,
} satisfies Record<keyof ChatMessage, boolean>

/** Comes with a message that opens later, and goes with one that is taken back. */
export const SAID_FIELDS = (Object.keys(isSaid) as (keyof ChatMessage)[]).filter((field) => isSaid[field])

/** The message with exactly that id in the conversation of the account and the peer. */
export function findChatMessage(
  messages: Record<string, readonly ChatMessage[]>,
  account: string | null | undefined,
  peer: string,
  id: string,
): ChatMessage | undefined {
  if (!account || !id) return undefined
  return messages[conversationKey(account, peer)]?.find((message) => message.id === id)
}
