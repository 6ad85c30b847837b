import { bareJid, sameBareJid } from '@/core/jid'
import { observableStore } from '@/core/observableStore'
import type { ChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'

/** Where a menu opens, in window pixels. */
export interface MenuAnchor {
  x: number
  y: number
}
type ChatMenuAnchor = MenuAnchor & { jid: string }

export interface DeleteRequest {
  peer: string
  room: boolean
  /** Take the person out of the contacts too. */
  unroster: boolean
}

export interface DevicesRequest {
  /** Bare JIDs. */
  account: string
  peerJid: string
  /** The message that encryption holds back. */
  blockedMessage?: ChatMessage
  /** A new device there can't open a file that was sent. */
  hasClosedFile?: boolean
}

/** A message to scroll to, once its chat is shown. */
export interface SearchTarget {
  /** Bare JIDs. */
  account: string
  peer: string
  /** `messageIdentity` of the message. */
  messageKey: string
  /** The same message may be asked for twice. */
  requestId: number
}

interface ChatScreenState {
  // The chat list
  listQuery: string
  archiveView: boolean
  /** Null for all chats. */
  folderId: string | null
  addContactOpen: boolean
  createRoomOpen: boolean
  /** The window has no room for the list beside an open chat. */
  listAuto: boolean

  // What lies over the chats
  listMenu: MenuAnchor | null
  rowMenu: ChatMenuAnchor | null
  headerMenu: MenuAnchor | null
  muteMenu: ChatMenuAnchor | null
  folderMenu: ChatMenuAnchor | null
  folderChipMenu: (MenuAnchor & { id: string }) | null
  /** The contact that waits for a chat to be sent to. */
  shareContactJid: string | null
  deleteRequest: DeleteRequest | null
  devicesRequest: DevicesRequest | null
  /** Between the user's own devices. */
  historyMove: 'send' | 'receive' | null

  // The open chat
  /** Wait for the choice of how they are sent. */
  droppedFiles: { chat: string; files: readonly File[] } | null
  chatSearchOpen: boolean
  chatSearchQuery: string
  searchTarget: SearchTarget | null
  membersOpen: boolean
}

const NO_MENUS = {
  listMenu: null,
  rowMenu: null,
  headerMenu: null,
  muteMenu: null,
  folderMenu: null,
  folderChipMenu: null,
  shareContactJid: null,
} satisfies Partial<ChatScreenState>

const CLOSED_SEARCH = { chatSearchOpen: false, chatSearchQuery: '' }

const INITIAL: ChatScreenState = {
  ...NO_MENUS,
  ...CLOSED_SEARCH,
  listQuery: '',
  archiveView: false,
  folderId: null,
  addContactOpen: false,
  createRoomOpen: false,
  listAuto: false,
  deleteRequest: null,
  devicesRequest: null,
  historyMove: null,
  droppedFiles: null,
  searchTarget: null,
  membersOpen: false,
}

/** What the chat screens show besides the chats themselves: searches, menus, questions. Lives as long as the page. */
export const useChatScreen = observableStore<ChatScreenState>(() => INITIAL)

/** Sets fields as they are. What has a rule of its own has a function below. */
export const patchChatScreen = (fields: Partial<ChatScreenState>): void => useChatScreen.setState(fields)

/** Whether the list shows all chats, and not what a search, a folder or the archive leaves. */
export const showsAllChats = ({ listQuery, archiveView, folderId }: ChatScreenState): boolean =>
  !listQuery.trim() && !archiveView && folderId === null

/** Ends a search and leaves the archive. A folder stays, since its name stands above the list. */
export const showAllChats = (): void => patchChatScreen({ listQuery: '', archiveView: false })

/** What the search may be for when it isn't words: somebody's login or address. */
export const soughtLogin = ({ listQuery }: ChatScreenState): string =>
  /\s/.test(listQuery.trim()) ? '' : listQuery.trim()

/** One of the two forms at the head of the list, or none. */
export const showListForm = (form: 'contact' | 'room' | null): void =>
  patchChatScreen({ addContactOpen: form === 'contact', createRoomOpen: form === 'room' })

export const openChatSearch = (): void => patchChatScreen({ chatSearchOpen: true, searchTarget: null })
export const closeChatSearch = (): void => patchChatScreen(CLOSED_SEARCH)
export const setChatSearchQuery = (chatSearchQuery: string): void => patchChatScreen({ chatSearchQuery })

// Another chat starts without the former one's search; another account starts anew.
useSession.subscribe(({ jid, activeJid }, before) => {
  if (bareJid(jid) !== bareJid(before.jid)) {
    useChatScreen.setState({ ...INITIAL, listAuto: useChatScreen.getState().listAuto })
  } else if (activeJid !== before.activeJid) {
    const { searchTarget } = useChatScreen.getState()
    const kept = searchTarget && sameBareJid(searchTarget.peer, activeJid) ? searchTarget : null
    patchChatScreen({ ...CLOSED_SEARCH, headerMenu: null, membersOpen: false, searchTarget: kept })
  }
})
