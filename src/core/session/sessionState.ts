import type { ChatMessage, Receipt } from '@/core/session/chatMessage'
import type { Contact, RoomAbsence, TroubledVoiceLink } from '@/core/session/contact'
import type { Way } from '@/core/session/deletedHere'
import type { ReactionWord } from '@/core/session/reactions'

export type ConnectionState = 'idle' | 'connecting' | 'online' | 'error' | 'reconnecting' | 'offline'

/** What the signed-in account sees now. Nothing of it outlives the page. */
export interface SessionFields {
  /** The account: bare while connecting, with the resource that the server bound once online. */
  jid: string | null
  conn: ConnectionState
  /** The last error, as shown to the user. */
  error: string | null
  contacts: Contact[]
  /** People whose chats were removed. Each is still who he was: `personOf` finds him, and he comes back so. */
  unlisted: Contact[]
  /** Real full JIDs by room and nick, where the room reports them. */
  mucOccupantResources: Record<string, Record<string, string>>
  /** People who ask to see when we're online, in the order of their asking. */
  subRequests: string[]
  /** The chat on screen. */
  activeJid: string | null
  /** Messages by `conversationKey`, each list in message order. */
  messages: Record<string, ChatMessage[]>
  /** Percent of the running upload, by the chat that the file is for. */
  uploadProgress: Readonly<Record<string, number>>
  mamLoading: Record<string, boolean>
}

export interface ConnectionOperations {
  setConnecting: (jid?: string) => void
  setOnline: (jid: string) => void
  setError: (text: string) => void
  /** An error that leaves a running session online. */
  noteStreamError: (text: string) => void
  setOffline: (options?: { clearJid?: boolean }) => void
  setReconnecting: () => void
  /** Everything back to the start, for another account. */
  reset: () => void
  addSubRequest: (jid: string) => void
  removeSubRequest: (jid: string) => void
  /** Null once the upload is over. */
  setUploadProgress: (chat: string, percent: number | null) => void
}

export interface ContactOperations {
  /** Merges a list from the roster or the bookmarks; never removes anyone. */
  setContacts: (list: readonly Contact[]) => void
  removeContacts: (jids: readonly string[]) => void
  /** Removes the roster's people who are no longer in it. */
  pruneRoster: (jids: readonly string[]) => void
  setContactAvatar: (jid: string, url: string | undefined) => void
  setContactName: (jid: string, name: string) => void
  /** Many at once; nothing takes a level away. */
  setProfileLevels: (levels: ReadonlyMap<string, number | undefined>) => void
  /** Chat activity: the preview line and time of a message. */
  touchContact: (jid: string, preview: string, ts: number) => void
  totalUnread: () => number
  /** Opens a chat and marks it read; null closes the open one. */
  setActive: (jid: string | null) => void
  setResourceOnline: (fullJid: string, online: boolean) => void
  setChatState: (jid: string, state: string | undefined) => void
  setMamMeta: (jid: string, fields: Pick<Contact, 'mamLoaded' | 'mamComplete' | 'mamFirstId' | 'mamFirstPlace'>) => void
  setMamLoading: (jid: string, loading: boolean) => void
  /** Lets a removed chat into the list again. */
  allowChatBack: (jid: string) => void
  /** Takes a room off the list and leaves everything else of it alone. */
  unlistRoom: (room: string) => void
  /** Forgets a chat on this device; a group is left. */
  removeChatLocal: (jid: string) => void
}

export interface RoomOperations {
  setMucJoined: (room: string, joined: boolean) => void
  setMucAbsence: (room: string, reason: RoomAbsence | undefined) => void
  setMucOccupant: (room: string, nick: string, present: boolean, realJid?: string) => void
  setMucMembers: (room: string, members: readonly { jid?: string; nick?: string; affiliation?: string }[]) => void
  setMucOccupantColor: (room: string, nick: string, color: string | undefined) => void
  setMucCallState: (
    room: string,
    nick: string,
    inCall: boolean,
    preparing?: boolean,
    pairs?: readonly TroubledVoiceLink[],
  ) => void
  /** Empties who is present and in the call; the member list stays. */
  resetMucLive: (room: string) => void
  /** Everyone whom a message to the room is encrypted for, without the own account. */
  getMucMemberBareJids: (room: string) => string[]
  resolveMucOccupantJid: (room: string, nick: string) => string | undefined
  /** The occupant's real device, only while the room itself vouches for it. */
  resolveMucOccupantResource: (room: string, nick: string) => string | undefined
  setRoomSubject: (room: string, subject: string) => void
}

export interface MessageOperations {
  /** True when the message is new. A known one is merged. */
  addMessage: (message: ChatMessage) => boolean
  /** Several of one chat, which came the same way, as one change of it. Answers those that are new. */
  addMessages: (peer: string, messages: readonly ChatMessage[], way?: Way) => ChatMessage[]
  patchOwnMessage: (id: string, fields: Partial<Omit<ChatMessage, 'id'>>) => void
  /** `editId`: of an edit from an archive, which isn't taken twice. */
  applyMessageCorrection: (peer: string, message: ChatMessage, body: string, editId?: string, editedAt?: number) => void
  markMessageRetracted: (peer: string, message: ChatMessage, removalId?: string) => void
  deleteMessageLocal: (peer: string, message: ChatMessage) => void
  deleteMessagesLocal: (peer: string, messages: readonly ChatMessage[]) => void
  /** Another tab has changed that item of local storage: what it deleted goes here too. */
  followDeletions: (key: string | null) => void
  clearChat: (peer: string) => void
}

/** What people did with messages: received, read, answered with an emoji. */
export interface ReceiptOperations {
  /** Raises the delivery state; with a sender (the room for groups) only of messages in that chat. */
  updateReceipt: (id: string, receipt: Receipt, from?: string) => void
  /** `alone`: what came before it may be closed on his device. */
  addMessageReader: (room: string, id: string, nick: string, alone?: boolean) => void
  /** What people react with on messages of a chat. Of each person the last word counts. */
  takeReactions: (peer: string, words: readonly (ReactionWord & { message: ChatMessage })[]) => void
  /** The user has seen all that is known of the chat, or what stands down to that text. */
  markRead: (peer: string, upTo?: ChatMessage) => void
  /** Another own device read the chat up to this message; false when the message isn't known. */
  markReadUpTo: (peer: string, id: string) => boolean
  /** The number of unread texts doesn't rise until the answer is called: the user may be looking at the chat. */
  holdUnread: (peer: string) => () => void
}

export interface SessionState
  extends
    SessionFields,
    ConnectionOperations,
    ContactOperations,
    RoomOperations,
    MessageOperations,
    ReceiptOperations {}

export type GetSession = () => SessionState
export type SetSession = (change: Partial<SessionFields>) => void
