import { bareJid, sameBareJid } from '@/core/jid'
import { observableStore } from '@/core/observableStore'
import type { ChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'

/** A context menu of the chats; `x` and `y` are where it opens. */
export type ChatMenu = { x: number; y: number } & (
  | { kind: 'list' | 'header' }
  | { kind: 'row' | 'mute' | 'folder'; jid: string }
  | { kind: 'folderChip'; folderId: string }
)

export interface DeleteRequest {
  peer: string
  room: boolean
  /** Also remove the person from the roster. */
  unroster: boolean
}

export interface DevicesRequest {
  /** Bare JIDs. */
  account: string
  peerJid: string
  /** The text that encryption holds back. */
  blockedMessage?: ChatMessage
}

/** A message to scroll to, found by a search over all chats. */
export interface SearchTarget {
  /** Bare JIDs. */
  account: string
  peer: string
  /** Its `messageIdentity`. */
  messageKey: string
  /** Another one for each time, so that the same message can be found again. */
  requestId: number
}

interface ChatScreenFields {
  /** The chat list's search text. */
  listQuery: string
  /** The list shows the archive. */
  archiveView: boolean
  /** The chosen folder; null for all chats. */
  folderId: string | null
  /** What is being added to the list. */
  listForm: 'contact' | 'room' | null
  menu: ChatMenu | null

  deleteRequest: DeleteRequest | null
  devicesRequest: DevicesRequest | null
  /** The contact to send to someone. */
  shareContactJid: string | null
  /** Files that wait for the choice of how to send them. */
  droppedFiles: readonly File[] | null

  /** The search in the open chat: its text and the chosen hit. */
  chatSearch: { query: string; index: number } | null
  searchTarget: SearchTarget | null
  membersOpen: boolean
}

interface ChatScreenState extends ChatScreenFields {
  setListQuery: (text: string) => void
  showArchive: (on: boolean) => void
  selectFolder: (id: string | null) => void
  openListForm: (form: ChatScreenFields['listForm']) => void
  /** Opens a menu in place of any other. */
  openMenu: (menu: ChatMenu) => void
  /** Leaves another menu open, which an item of this one may have opened. */
  closeMenu: (menu: ChatMenu) => void

  requestDelete: (request: DeleteRequest | null) => void
  requestDevices: (request: DevicesRequest | null) => void
  shareContact: (jid: string | null) => void
  keepDroppedFiles: (files: readonly File[] | null) => void

  openChatSearch: () => void
  /** Another text starts at its first hit. */
  setChatSearch: (search: { query: string } | { index: number }) => void
  closeChatSearch: () => void
  aimAtMessage: (target: Omit<SearchTarget, 'requestId'> | null) => void
  showMembers: (on: boolean) => void
}

let searchRequests = 0

const closedChat = { chatSearch: null, membersOpen: false }

/** What the chat list and the open chat show beside their contents. Lasts as long as the page. */
export const useChatScreen = observableStore<ChatScreenState>((set, get) => ({
  listQuery: '',
  archiveView: false,
  folderId: null,
  listForm: null,
  menu: null,
  deleteRequest: null,
  devicesRequest: null,
  shareContactJid: null,
  droppedFiles: null,
  searchTarget: null,
  ...closedChat,

  setListQuery: (listQuery) => set({ listQuery }),
  showArchive: (archiveView) => set({ archiveView }),
  selectFolder: (folderId) => set({ folderId }),
  openListForm: (listForm) => set({ listForm }),
  openMenu: (menu) => set({ menu }),
  closeMenu: (menu) => {
    if (get().menu === menu) set({ menu: null })
  },

  requestDelete: (deleteRequest) => set({ deleteRequest }),
  requestDevices: (devicesRequest) => set({ devicesRequest }),
  shareContact: (shareContactJid) => set({ shareContactJid }),
  keepDroppedFiles: (droppedFiles) => set({ droppedFiles }),

  openChatSearch: () => set({ chatSearch: { query: '', index: 0 }, searchTarget: null }),
  setChatSearch(change) {
    const { chatSearch } = get()
    if (chatSearch) set({ chatSearch: { ...chatSearch, index: 0, ...change } })
  },
  closeChatSearch: () => set({ chatSearch: null }),
  aimAtMessage: (target) => set({ searchTarget: target && { ...target, requestId: ++searchRequests } }),
  showMembers: (membersOpen) => set({ membersOpen }),
}))

/** Search, members and requests belong to one chat or account: they go when another one comes. */
export function forgetLeftChats(): () => void {
  return useSession.subscribe(({ jid, activeJid }, before) => {
    const account = bareJid(jid)
    const sameAccount = account === bareJid(before.jid)
    if (sameAccount && activeJid === before.activeJid) return
    const { searchTarget, devicesRequest } = useChatScreen.getState()
    const aimed = searchTarget?.account === account && sameBareJid(searchTarget.peer, activeJid)
    useChatScreen.setState({
      ...closedChat,
      searchTarget: aimed ? searchTarget : null,
      devicesRequest: sameAccount ? devicesRequest : null,
    })
  })
}
