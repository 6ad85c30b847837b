import { filterChats, chatDisplayName, orderChats, type ChatFilter } from '@/core/chatprefs/chatOrder'
import {
  isChatMuted,
  isChatPinned,
  isDecided,
  isOfReading,
  type ChatFolder,
  type ChatPrefEntry,
  copiedEntry,
  soundEntry,
  withoutFuture,
} from '@/core/chatprefs/chatPrefEntry'
import { type FolderOperations, folderOperations, normalizeFolders } from '@/core/chatprefs/folders'
import { mergedWrites } from '@/core/chatprefs/mergedWrites'
import { changeReader, keepReading } from '@/core/chatprefs/readStates'
import { decisionCopy } from '@/core/decisionCopy'
import { bareJid } from '@/core/jid'
import { observableStore, readStoredState, writeStoredState } from '@/core/observableStore'
import { changedFields, followOtherTab } from '@/core/otherTab'
import type { Chat, Contact } from '@/core/session/contact'

const STORAGE_KEY = 'tremzorchat-chat-prefs'
const HOUR = 3_600_000
const NO_ENTRY: ChatPrefEntry = {}

interface ChatPrefsFields {
  /** Shared by all accounts that are used on this device, but for how far each has read. */
  byJid: Record<string, ChatPrefEntry>
  /** The account that has read so far; empty before the first one. */
  reader: string
  folders: ChatFolder[]
  /** Milliseconds; 0 hides it for ever, null shows it. */
  vpnBannerHideUntil: number | null
  /** Chosen for this run only; the key is the room, "|" and the nick. */
  nickColors: Record<string, string>
}

/** Leaves out what is no entry. A text with a forged date was read once: nothing after it would ever count as unread. */
const soundEntries = (byJid: Record<string, ChatPrefEntry | null>): ChatPrefsFields['byJid'] =>
  Object.fromEntries(
    Object.entries(byJid).flatMap(([jid, stored]) => {
      if (!stored || typeof stored !== 'object') return []
      const entry = soundEntry(stored)
      const future = (entry.readUpToTs ?? 0) > Date.now() + 48 * HOUR
      return [[jid, future ? { ...entry, readUpToTs: undefined } : entry]]
    }),
  )

type ReadState = Pick<
  ChatPrefEntry,
  'lastTs' | 'unread' | 'unreadToId' | 'readUpToId' | 'readUpToTs' | 'peerReadUpToTs'
>

interface ChatPrefsState extends ChatPrefsFields, FolderOperations {
  get: (jid: string) => ChatPrefEntry
  /** Another account finds the chats read as far as it has read them itself. */
  readAs: (account: string) => void
  setReadState: (jid: string, fields: ReadState) => void
  /** Ends times that lie ahead of the server's. They only rise, and would hide news until they are past. */
  endFuture: (now: number) => void
  patch: (jid: string, fields: Partial<ChatPrefEntry>) => void
  togglePin: (jid: string, kind: Contact['kind']) => void
  /** Until a time in milliseconds; −1 or 0 for ever, nothing unmutes. */
  setMute: (jid: string, until?: number | null) => void
  setNickname: (jid: string, name: string) => void
  setWallpaper: (jid: string, picture: string | null | undefined) => void
  setArchived: (jid: string, archived: boolean) => void
  toggleArchive: (jid: string) => void
  isMuted: (jid: string) => boolean
  isPinned: (jid: string, kind: Contact['kind']) => boolean
  isArchived: (jid: string) => boolean
  setNickColorLocal: (nick: string, color: string | null | undefined) => void
  displayName: (contact: Contact, ownJid?: string | null) => string
  sortContacts: (contacts: readonly Chat[], ownJid?: string | null) => Chat[]
  filterContacts: (
    contacts: readonly Chat[],
    filter: ChatFilter,
    options?: { q?: string; meBare?: string | null },
  ) => Chat[]
  archivedCount: (contacts: readonly Contact[]) => number
  /** Hides the banner for ever, for a week or, without a period, for eight hours. */
  dismissVpnBanner: (period?: 'forever' | 'week') => void
  vpnBannerVisible: () => boolean
}

function loadFields(): ChatPrefsFields {
  const { byJid, reader, folders, vpnBannerHideUntil } = readStoredState(STORAGE_KEY) ?? {}
  return {
    byJid: byJid && typeof byJid === 'object' ? soundEntries(byJid as Record<string, ChatPrefEntry | null>) : {},
    reader: typeof reader === 'string' ? reader : '',
    folders: normalizeFolders(folders),
    vpnBannerHideUntil: typeof vpnBannerHideUntil === 'number' ? vpnBannerHideUntil : null,
    nickColors: {},
  }
}

let hasDecided = false
/** Local storage was full: the second copy alone has the newest. */
let wasRefused = false
/** In another tab somebody else is signed in, and the record holds what he has read once he writes it. */
let isShared = false

const writes = mergedWrites(() => {
  const { byJid, reader, folders, vpnBannerHideUntil } = useChatPrefs.getState()
  let isStored = false
  if (isShared) keepReading(reader, byJid)
  try {
    writeStoredState(STORAGE_KEY, { byJid, reader: reader || undefined, folders, vpnBannerHideUntil })
    isStored = true
  } finally {
    if (hasDecided || wasRefused || !isStored) decisions.save(isStored)
    hasDecided = false
    wasRefused = !isStored
  }
})

/** What the user decided about each chat on this device. Kept in the local storage, for all accounts. */
export const useChatPrefs = observableStore<ChatPrefsState>((set, state) => {
  const entryOf = (jid: string): ChatPrefEntry => {
    const { byJid } = state()
    const key = bareJid(jid)
    return Object.hasOwn(byJid, key) ? byJid[key]! : NO_ENTRY
  }
  /** Never fails: what a full storage refuses holds in memory, and messages are handled all the same. */
  const store = (fields: Partial<ChatPrefsFields>) => {
    set(fields)
    writes.changed()
  }
  const decide = (fields: Partial<ChatPrefsFields>) => {
    hasDecided = true
    store(fields)
  }
  const patch = (jid: string, fields: Partial<ChatPrefEntry>) => {
    const entry = entryOf(jid)
    const changed = (Object.keys(fields) as (keyof ChatPrefEntry)[]).filter((name) => fields[name] !== entry[name])
    if (!bareJid(jid) || changed.length === 0) return
    ;(changed.some(isDecided) ? decide : store)({
      byJid: { ...state().byJid, [bareJid(jid)]: { ...entry, ...fields } },
    })
  }

  return {
    ...loadFields(),
    ...folderOperations(
      () => state().folders,
      (folders) => decide({ folders }),
    ),

    get: entryOf,
    patch,
    readAs(account) {
      const { byJid, reader } = state()
      if (!account || account === reader) return
      store({ reader: account, ...(reader && { byJid: soundEntries(changeReader(byJid, reader, account)) }) })
    },
    setReadState(jid, { lastTs, unread, unreadToId, readUpToId, readUpToTs, peerReadUpToTs }) {
      const entry = entryOf(jid)
      patch(jid, {
        ...(Number.isFinite(lastTs) && lastTs! > (entry.lastTs ?? 0) && { lastTs }),
        ...(unread !== undefined && { unread }),
        ...(unreadToId && { unreadToId }),
        ...(readUpToId && { readUpToId }),
        ...(Number.isFinite(readUpToTs) && readUpToTs! >= (entry.readUpToTs ?? 0) && { readUpToTs }),
        ...(Number.isFinite(peerReadUpToTs) && peerReadUpToTs! > (entry.peerReadUpToTs ?? 0) && { peerReadUpToTs }),
      })
    },
    endFuture(now) {
      const { byJid } = state()
      const next = Object.fromEntries(Object.entries(byJid).map(([jid, entry]) => [jid, withoutFuture(entry, now)]))
      if (Object.keys(byJid).some((jid) => next[jid] !== byJid[jid])) store({ byJid: next })
    },
    togglePin(jid, kind) {
      const pinned = !isChatPinned(entryOf(jid), kind)
      patch(jid, { pinned, pinOrder: pinned ? Date.now() : undefined })
    },
    setMute: (jid, until) => patch(jid, { muteUntil: until == null ? undefined : until === 0 ? -1 : until }),
    setNickname: (jid, name) => patch(jid, { nickname: name.trim() || undefined }),
    setWallpaper: (jid, picture) => patch(jid, { wallpaper: picture || null }),
    setArchived: (jid, archived) => patch(jid, { archived: archived || undefined, openedFromList: undefined }),
    toggleArchive: (jid) => state().setArchived(jid, !entryOf(jid).archived),
    isMuted: (jid) => isChatMuted(entryOf(jid)),
    isPinned: (jid, kind) => isChatPinned(entryOf(jid), kind),
    isArchived: (jid) => Boolean(entryOf(jid).archived),
    setNickColorLocal(nick, color) {
      const { [nick]: _, ...others } = state().nickColors
      set({ nickColors: color ? { ...others, [nick]: color } : others })
    },

    displayName: (contact, ownJid) => chatDisplayName(entryOf, contact, ownJid),
    sortContacts: (contacts, ownJid) => orderChats(entryOf, contacts, ownJid),
    filterContacts: (contacts, filter, options = {}) =>
      filterChats(entryOf, state().folders, contacts, filter, options),
    archivedCount: (contacts) => contacts.filter((contact) => entryOf(contact.jid).archived).length,

    dismissVpnBanner: (period) =>
      store({ vpnBannerHideUntil: period === 'forever' ? 0 : Date.now() + (period === 'week' ? 168 : 8) * HOUR }),
    vpnBannerVisible() {
      const until = state().vpnBannerHideUntil
      return until === null || (until !== 0 && Date.now() >= until)
    },
  }
})

const decisions = decisionCopy<Pick<ChatPrefsFields, 'byJid' | 'folders'> & { reader?: string }>(
  STORAGE_KEY,
  () => {
    const { byJid, folders, reader } = useChatPrefs.getState()
    const entries = Object.entries(byJid).map(([jid, entry]) => [jid, copiedEntry(entry)])
    return { byJid: Object.fromEntries(entries), folders, reader }
  },
  ({ byJid, folders, reader = useChatPrefs.getState().reader }) => {
    const known = useChatPrefs.getState().byJid
    const entries = Object.entries(byJid).map(([jid, copied]) => [jid, { ...known[jid], ...copied }])
    const next = { ...known, ...Object.fromEntries(entries) }
    useChatPrefs.setState({ byJid: next, folders: normalizeFolders(folders), reader })
    try {
      writes.writeNow()
      return true
    } catch {
      return false
    }
  },
)

followOtherTab(STORAGE_KEY, (before, after) => {
  isShared ||= Boolean(after.reader) && after.reader !== useChatPrefs.getState().reader
  const { byJid, folders, vpnBannerHideUntil } = changedFields(before, after)
  const known = useChatPrefs.getState().byJid
  const former = before.byJid as Record<string, unknown> | undefined
  const entries = Object.entries(byJid ? changedFields(former, byJid) : {}).flatMap(([jid, entry]) => {
    // Each tab gets the messages for itself.
    const changes = Object.entries(changedFields(former?.[jid], entry)).filter(([name]) => !isOfReading(name))
    return changes.length > 0 ? [[jid, { ...known[jid], ...Object.fromEntries(changes) }] as const] : []
  })
  if (entries.length > 0) useChatPrefs.setState({ byJid: { ...known, ...Object.fromEntries(entries) } })
  if (folders) useChatPrefs.setState({ folders: normalizeFolders(folders) })
  if (typeof vpnBannerHideUntil === 'number') useChatPrefs.setState({ vpnBannerHideUntil })
})

/** Writes what a burst of changes left waiting; the program's end calls it. */
export const flushChatPrefs = writes.flush

if (typeof window !== 'undefined') window.addEventListener('pagehide', writes.flush)
