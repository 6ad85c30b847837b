import type { MouseEvent, PointerEvent, TouchEvent } from 'react'
import type { ChatMessage } from '@/core/session/chatMessage'
import type { RoomAbsence } from '@/core/session/contact'
import type { RepairPhase } from '@/crypto/manager/autoRepair'

export interface Point {
  x: number
  y: number
}

/** What a row asks of its list. The functions stay the same for the life of the list. */
export interface RowActions {
  onPointerDown: (event: PointerEvent<HTMLElement>, message: ChatMessage) => void
  onContextMenu: (event: MouseEvent, message: ChatMessage) => void
  onTouchStart: (event: TouchEvent<HTMLElement>, message: ChatMessage) => void
  onTouchMove: (event: TouchEvent<HTMLElement>, message: ChatMessage) => void
  onTouchEnd: (event: TouchEvent<HTMLElement>) => void
  onClick: (event: MouseEvent, message: ChatMessage) => void
  onDoubleClick: (event: MouseEvent, message: ChatMessage) => void
  /** To the message that this one quotes. */
  showQuoted: (message: ChatMessage) => void
  openImage: (source: string, name: string | undefined) => void
  toggleReaders: (message: ChatMessage) => void
  react: (message: ChatMessage, emoji: string) => void
  openReactionPicker: (message: ChatMessage, at: Point) => void
  showTrace: (message: ChatMessage) => void
  download: (message: ChatMessage) => void
  resend: (message: ChatMessage) => void
  sendWithoutEncryption: (message: ChatMessage) => void
  requestCopy: (message: ChatMessage) => void
  /** From another device of the account. */
  receiveHistory: () => void
}

/** What the main screen does for messages. A list without them, such as a cabin's, doesn't offer it. */
export interface MessageHelp {
  /** Offers the ways to send a message that encryption holds back. */
  onTrustRequired?: (peer: string, message?: ChatMessage) => void
  /** Helps to set up encryption with somebody. */
  onOmemoHelp?: (peer: string) => void
  onJoinCabinInvite?: (message: ChatMessage) => void
  /** Identity of the message whose invitation is being joined. */
  joiningCabinInviteKey?: string | null
}

/** What all rows of a list share. Replaced whole, and every row drawn anew, when any of it changes. */
export interface RowChat extends MessageHelp {
  /** Bare JID of the signed-in user. */
  account: string
  peer: string
  peerName: string
  isRoom: boolean
  /** In a room: whom the user allowed to read there. Under his own name he is shown without his address. */
  allowedPeople: ReadonlySet<string>
  /** Why the user isn't in the room any more: what he writes waits. */
  absence?: RoomAbsence
  /** Somebody is in the room, and nobody there is allowed to read: what the user writes waits for his word. */
  needsApproval: boolean
  /** What is being searched for, to be marked. */
  search: string
  selecting: boolean
  actions: RowActions
}

/** How far the repair of messages that couldn't be decrypted is. */
export interface RepairView {
  phase: RepairPhase
  /** By message id: "busy", or how the user's request for a copy ended. */
  requests: ReadonlyMap<string, string>
  /** Moves every minute, since requests expire. */
  minute: number
}

export interface MessageRowProps {
  chat: RowChat
  message: ChatMessage
  /** Joins the bubble above. */
  followUp: boolean
  /** The next row joins this one. */
  followed: boolean
  /** The search hit that was jumped to. */
  found: boolean
  selected: boolean
  /** The quick reactions are open. */
  reacting: boolean
  readersOpen: boolean
  /** Only for a message that couldn't be decrypted. */
  repair?: RepairView
  /** What is said there of such a message, as `closedWords` tells. */
  closed?: string
}
