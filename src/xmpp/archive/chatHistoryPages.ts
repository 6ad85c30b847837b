import { perAccount } from '@/core/account/perAccount'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { inOneChange } from '@/core/observableStore'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { createArchiveClock } from '@/core/places/archiveClock'
import { placePage } from '@/core/places/messagePlaces'
import { isSignalChatMessage } from '@/core/protocol/signalIds'
import type { ChatMessage } from '@/core/session/chatMessage'
import { contactOf, isRoomJid } from '@/core/session/contactOf'
import { clearedUpTo, deletedHere } from '@/core/session/deletedHere'
import { isArchiveCatchUpActive } from '@/core/session/archiveCatchUpActive'
import { findByAnyId, findSameIdentity, messageIds } from '@/core/session/messageIndex'
import { repairs } from '@/core/session/messageMerge'
import { compareMessages } from '@/core/session/messageOrder'
import { asItself, assignedId, isSameMessage } from '@/core/session/sameMessage'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { untilSession } from '@/core/session/untilSession'
import { applyModeration, moderatedMessageId } from '@/xmpp/actions/applyAction'
import { repeatChanges } from '@/xmpp/actions/recentChanges'
import { noteThere, type Reaction, takeReactions } from '@/xmpp/actions/takeReactions'
import {
  applyArchivedAction,
  type ArchivedAction,
  asArchived,
  atEntry,
  readElsewhere,
  readEntry,
  replacementQueue,
  storeReplacement,
  takePeersReceipt,
  timedBy,
} from '@/xmpp/archive/archivedMessages'
import { openReactions } from '@/xmpp/archive/archivedReactions'
import { type ArchiveItem, type ArchiveOwner, captureArchiveQuery, queryArchive } from '@/xmpp/archive/archiveQuery'
import { notePageAbove } from '@/xmpp/archive/historyGaps'
import { noteMissed } from '@/xmpp/archive/missedTexts'
import { liveStanzaBufferOf } from '@/xmpp/archive/startupBuffer'
import type { Element } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { applyPendingMds } from '@/xmpp/markers/displayedSync'
import { ownMessageReceiptState } from '@/xmpp/markers/receiptsAndMarkers'
import { readIfViewed } from '@/xmpp/notify/notificationPolicy'
import { encryption, signalMode } from '@/xmpp/ports'
import { chatOf } from '@/xmpp/receiving/messageElement'

const PAGE_SIZE = 40

interface HistoryOptions {
  max?: number
  /** The page before this archive id; the newest one without it. */
  beforeId?: string
  /** Where that page begins in the chat. */
  beforePlace?: number
  /** Leaves the chat's paging marks alone. */
  keepCursor?: boolean
}

export interface HistoryPage {
  messages: ChatMessage[]
  firstId?: string
  firstPlace?: number
  /** When its oldest entry was said, by the server's clock. */
  firstTs?: number
  lastId?: string
  lastTs?: number
  complete: boolean
  count: number
  /** The messages that weren't stored before. */
  added: ChatMessage[]
  /** Ids of everything in the page, also of what isn't a message to show. */
  archiveIds: readonly string[]
}

const NOTHING: HistoryPage = { messages: [], complete: false, count: 0, added: [], archiveIds: [] }

/** Running queries by chat. */
const chatHistoryQueries = new Map<string, ArchiveOwner>()

/** Chats whose pages were read before this tab had the keys: another one had them. */
const readWithoutKeys = perAccount(() => new Set<string>())

const isHistoryQueryCurrent = (chat: string): boolean => chatHistoryQueries.get(bareJid(chat))?.current === true

/** Fewer results than asked for mean the archive's beginning, whatever the server says. */
const isArchiveExhausted = (complete: boolean, items: number, pageSize: number) => complete || items < pageSize

type Access = 'all' | 'signal-only' | 'none'

/** Before the keys are loaded, only messages that the shell decrypts can be read. */
async function accessTo(chat: string, account: string, group: boolean): Promise<Access> {
  const client = getXmpp()
  const loading = client && liveStanzaBufferOf(client)
  const areKeysLoaded = loading ? await loading : true
  if (areKeysLoaded && (encryption.isReady() || !signalMode.isAvailable())) return 'all'
  if (!group && signalMode.chatCryptoMode(account, chat)) return 'signal-only'
  return areKeysLoaded ? 'all' : 'none'
}

/** A part of a chat's archive: from the newest entry, or the one below `beforeId`, down to a place. */
export interface Stretch extends Pick<HistoryOptions, 'beforeId' | 'beforePlace'> {
  chat: string
  downTo: number
}

/** Pages with something that no history shows until the user has decided on the device that wrote it. */
export const awaitedPages = perAccount(() => new Set<Stretch>())

interface PageContent {
  messages: ChatMessage[]
  actions: ArchivedAction[]
  reactions: readonly Reaction[]
  moderated: string[]
  /** What is no message to show: receipts and read marks among it. */
  others: Element[]
  replacements: ReturnType<typeof replacementQueue>['queue']
  awaitsDecision: boolean
}

/**
 * Whether both are copies of one message that can't be decrypted here: some programs send it again as it was encrypted,
 * and this device is newer than that.
 */
const isClosedCopy = (known: ChatMessage, closed: ChatMessage): boolean =>
  known.omemoError === true &&
  known.originId === closed.originId &&
  known.expectedSender === closed.expectedSender &&
  isSameMessage(known, closed)

/**
 * Finds the later copy of a message that was sent twice. A device that was new in between can decrypt only that one,
 * but it belongs where the first stands, as for everybody else. Ids from programs that count them anew prove nothing.
 */
function findLaterCopy(closed: ChatMessage, page: readonly ChatMessage[], chat: string): ChatMessage | undefined {
  if (closed.originId === undefined) return undefined
  const opensIt = (message: ChatMessage) => message.originId === closed.originId && repairs(closed, message)
  const known = findSameIdentity(messagesWith(chat), closed)
  return known && (opensIt(known) || isClosedCopy(known, closed)) ? known : page.find(opensIt)
}

/**
 * Finds an own text by what is left of it in the archive once a moderator has removed it. After a crash the outbox may show
 * such a text again, without the archive id by which the removal names it.
 */
function findByRemains(group: string, entry: Element, mucNick: string): ChatMessage | undefined {
  if (!entry.getChild('retracted', NS.RETRACT) || entry.attrs.from !== `${group}/${mucNick}`) return undefined
  return messagesWith(group).find((text) => text.mine && text.id === entry.attrs.id && !assignedId(text, group))
}

async function parsePage(
  chat: string,
  account: string,
  items: readonly ArchiveItem[],
  access: Access,
  group: boolean,
  owner: ArchiveOwner,
): Promise<PageContent> {
  const { defer, queue } = replacementQueue()
  const page: PageContent = {
    messages: [],
    actions: [],
    reactions: [],
    moderated: [],
    others: [],
    replacements: queue,
    awaitsDecision: false,
  }
  const mucNick = contactOf(chat)?.mucNick
  const archive = group ? chat : account
  const { peerReadUpToTs } = useChatPrefs.getState().get(chat)
  const closed = new Set<ChatMessage>()
  if (access === 'all') await encryption.openTogether(items, true)
  for (const item of items) {
    const { msg, ts, archiveId } = item
    owner.check()
    if (access === 'signal-only' && !isSignalChatMessage(msg)) continue
    if (chatOf(msg, account) !== chat || (!group && msg.attrs.type === 'groupchat')) {
      log.warn('mam', 'archive result belongs to another conversation')
      continue
    }
    const moderated = moderatedMessageId(msg)
    if (moderated) {
      page.moderated.push(moderated)
      continue
    }
    const reading = await readEntry(item, archive, {
      meBare: account,
      ...(group && { mucNick }),
      occasion: 'past',
      deferRecoveryReplacement: defer,
    })
    owner.check()
    if (reading.kind === 'action') {
      page.actions.push({ peer: chat, parsed: reading })
      continue
    }
    if (reading.kind === 'text') {
      const { msg: message } = reading
      const receipt =
        message.omemoError || group ? undefined : ownMessageReceiptState(message.mine, message.ts, peerReadUpToTs)
      page.messages.push(asArchived(message, archiveId, receipt))
      continue
    }
    // A message that is stored, and can't be decrypted again, still has its place among the others. An own one that
    // a moderator has removed gets its archive id here, so that `storePage` can take it back.
    const isHere = (each: ChatMessage) => assignedId(each, archive) === archiveId
    const known =
      reading.kind === 'known'
        ? undefined
        : (findByAnyId(messagesWith(chat), archiveId).find(isHere) ?? (mucNick && findByRemains(chat, msg, mucNick)))
    if (known) page.messages.push(atEntry(known, { by: archive, id: archiveId }, ts))
    else if ('msg' in reading) page.messages.push(reading.msg)
    if (!known && reading.kind === 'closed') closed.add(reading.msg)
    page.others.push(msg)
  }
  if (access === 'all') {
    const { reactions, awaited } = await openReactions(items, account)
    owner.check()
    page.reactions = reactions.filter((reaction) => reaction.chat === chat)
    page.awaitsDecision ||= awaited.length > 0
  }
  const opened = page.messages.filter((message) => !closed.has(message))
  page.messages = page.messages.flatMap((message) => {
    if (!closed.has(message)) return [message]
    const copy = findLaterCopy(message, page.messages, chat)
    if (copy) return [atEntry(copy, { by: archive, id: assignedId(message, archive) ?? '' }, message.ts)]
    const isMeant = !group || message.ts >= cameTo(chat, account)
    return isMeant && isToldAgain(message, opened, chat) ? [{ ...message, fromArchive: true }] : []
  })
  return page
}

/** When the user came to the group, or this device to him: nobody meant him with what stands before. */
const cameTo = (group: string, account: string): number =>
  useChatPrefs.getState().get(group).since ?? useChatPrefs.getState().get(account).since ?? Infinity

/**
 * Whether a text without a key for this device is shown locked. The catch-up tells of each once, and a page without a
 * local history has forgotten it by the next start. `page`: what else was read with it, and may be the same text, opened.
 */
const isToldAgain = (closed: ChatMessage, page: readonly ChatMessage[], chat: string): boolean =>
  closed.body !== '' &&
  platformBridge()?.historyPut === undefined &&
  !findSameIdentity(messagesWith(chat), closed) &&
  !page.some((other) => isSameMessage(other, closed))

/** Puts a replacement in place of the message that couldn't be decrypted, at its time. */
function replaceInPage(messages: ChatMessage[], message: ChatMessage): ChatMessage[] {
  const same = (other: ChatMessage) =>
    other.id === message.id && other.mine === message.mine && bareJid(other.from) === bareJid(message.from)
  return messages.some(same)
    ? messages.map((other) => (same(other) ? { ...message, ts: other.ts, place: other.place } : other))
    : [...messages, message]
}

/** The ids of the messages that the page brings or edits. */
const touchedBy = ({ messages, actions }: PageContent) =>
  new Set([...messages.flatMap(messageIds), ...actions.flatMap(({ parsed }) => parsed.correction?.replaceId ?? [])])

async function storePage(
  chat: string,
  account: string,
  page: PageContent,
  before: number | undefined,
  owner: ArchiveOwner,
) {
  const known = messagesWith(chat)
  const isDeleted = deletedHere('archive', account, chat)
  const left = page.messages.filter((message) => !isDeleted(message))
  let messages = placePage(known, left, { before })
  const firstPlace = messages[0]?.place ?? before
  const find = (message: ChatMessage) => findSameIdentity(known, message)
  const added = messages.filter((message) => !find(asItself(message, find)))
  readIfViewed(chat)
  inOneChange(() => {
    useSession.getState().addMessages(chat, messages, 'archive')
    for (const action of page.actions) applyArchivedAction(action)
    takeReactions(page.reactions)
    for (const id of page.moderated) applyModeration(chat, id)
    repeatChanges(chat, touchedBy(page))
    for (const message of added) noteThere(chat, messageIds(message))
    noteMissed(chat, added)
    for (const message of page.others) {
      const mark = readElsewhere(message, account)
      if (mark) useSession.getState().markReadUpTo(chat, mark.id)
      else takePeersReceipt(message, account)
    }
  })
  for (const replacement of page.replacements) {
    const reading = await replacement()
    owner.check()
    if (reading.kind !== 'text') continue
    const { message, isNew } = storeReplacement(reading)
    if (isNew) added.push(message)
    messages = replaceInPage(messages, message)
  }
  applyPendingMds()
  return { messages: messages.toSorted(compareMessages), added, firstPlace }
}

/** Reads one page of a chat's archive into the store. */
export async function fetchMamHistory(jid: string, options: HistoryOptions = {}): Promise<HistoryPage> {
  const { max = PAGE_SIZE, beforeId, beforePlace = Infinity, keepCursor = false } = options
  const client = getXmpp()
  const account = bareJid(useSession.getState().jid)
  if (!client || !account) throw new Error('Not connected')
  const chat = bareJid(jid)
  const group = isRoomJid(chat) // at the start the bookmarks aren't here yet
  const owner = captureArchiveQuery(group ? chat : undefined)
  chatHistoryQueries.set(chat, owner)
  // Where two people write at the same time, each second text is looked up: that fills no chat.
  if (group || !keepCursor) useSession.getState().setMamLoading(chat, true)
  log.info('mam', 'query start', { peer: chat, max, beforeId })
  let access: Access = 'all'
  try {
    access = await accessTo(chat, account, group)
    owner.check()
    if (access === 'none') return NOTHING
    const found = await queryArchive(client, {
      prefix: 'mam',
      ...(group ? { room: chat } : { filter: { with: chat } }),
      max,
      before: beforeId ?? '',
    })
    owner.check()
    const clock = createArchiveClock()
    const items = found.items.map((item) => timedBy(clock, chat, item))
    const page = await parsePage(chat, account, items, access, group, owner)
    const before = beforeId ? beforePlace : undefined
    const { messages, added, firstPlace } = await storePage(chat, account, page, before, owner)
    if (page.awaitsDecision) awaitedPages().add({ chat, beforeId, beforePlace: before, downTo: firstPlace ?? 0 })
    const firstId = found.first ?? found.items.find(({ archiveId }) => archiveId)?.archiveId
    const cleared = clearedUpTo(account, chat)
    const nothingOlder = found.complete || (cleared > 0 && page.messages.some(({ ts }) => ts <= cleared))
    const complete = access === 'all' && isArchiveExhausted(nothingOlder, found.items.length, max)
    if (access === 'all' && !keepCursor)
      useSession
        .getState()
        .setMamMeta(chat, { mamLoaded: true, mamComplete: complete, mamFirstId: firstId, mamFirstPlace: firstPlace })
    if (!group && isArchiveCatchUpActive()) notePageAbove(chat, { messages, added, complete, firstPlace })
    if (!encryption.isReady()) readWithoutKeys().add(chat)
    const count = found.count ?? found.items.length
    log.info('mam', 'query done', {
      peer: chat,
      buffered: found.items.length,
      added: added.length,
      complete,
      firstId,
      count,
    })
    return {
      messages,
      firstId,
      firstPlace,
      firstTs: found.items[0]?.ts,
      lastId: found.last,
      lastTs: found.items.at(-1)?.ts,
      complete,
      count,
      added,
      archiveIds: found.items.map(({ archiveId }) => archiveId),
    }
  } catch (error) {
    if (owner.current) {
      log.error('mam', 'query failed', { peer: chat, error })
      if (access === 'all' && !keepCursor) useSession.getState().setMamMeta(chat, { mamLoaded: true })
    } else log.info('mam', 'history query cancelled', { peer: chat })
    throw error
  } finally {
    // Also when its connection is gone: otherwise the chat would show that it is loading for ever, and never ask for
    // older messages.
    if (chatHistoryQueries.get(chat) === owner) {
      chatHistoryQueries.delete(chat)
      useSession.getState().setMamLoading(chat, false)
    }
  }
}

/** Reads a chat's pages once more, down to where it was read. */
async function readAgainWithKeys(chat: string): Promise<void> {
  const contact = contactOf(chat)
  const oldest = contact?.mamFirstId
  const options = { keepCursor: true }
  readWithoutKeys().delete(chat)
  try {
    let page = await fetchMamHistory(chat, options)
    while (oldest && page.firstId && !page.complete && !page.archiveIds.includes(oldest))
      page = await fetchMamHistory(chat, { ...options, beforeId: page.firstId, beforePlace: page.firstPlace })
  } catch {
    readWithoutKeys().add(chat) // logged there; whoever opens the chat tries again
  }
}

/** Reads the newest page of a chat that hasn't been read yet, or all of what was read without the keys. */
export async function ensureChatHistoryLoaded(chat: string): Promise<void> {
  const contact = contactOf(chat)
  if (isHistoryQueryCurrent(chat)) return
  if (contact?.mamLoaded && encryption.isReady() && readWithoutKeys().has(chat)) return readAgainWithKeys(chat)
  if (contact?.mamLoaded) return
  await fetchMamHistory(chat).catch(() => {}) // logged there; scrolling up tries again
}

/** So many texts fill most of a view. A page may hold fewer, or none: receipts and reactions lie between them. */
const VIEW_TEXTS = 10
/** A photo with hundreds of hearts: whoever scrolls on reads on. */
const PAGES_AT_ONCE = 5

/** Reads the texts before the oldest loaded one; answers whether more may follow. */
export async function loadOlderChatHistory(chat: string): Promise<boolean> {
  if (isHistoryQueryCurrent(chat)) return false
  let texts = 0
  for (let pages = 0; ; pages++) {
    const { mamComplete, mamFirstId: beforeId, mamFirstPlace: beforePlace } = contactOf(chat) ?? {}
    if (mamComplete) return false
    if (texts >= VIEW_TEXTS || pages === PAGES_AT_ONCE) return true
    try {
      const page = await fetchMamHistory(chat, { beforeId, beforePlace })
      texts += page.messages.length
      if (page.complete || contactOf(chat)?.mamFirstId === beforeId) return false
    } catch {
      return texts > 0
    }
  }
}

const OTHERS_MS = 30_000

/** Reads on into older pages, one by one, for whoever looks for something there. */
export async function readOlderPages(chat: string, most: number, isWanted: () => boolean): Promise<void> {
  const isRead = () => useSession.getState().mamLoading[bareJid(chat)] !== true
  for (let page = 0; page < most; page++) {
    await untilSession(isRead, OTHERS_MS) // whoever scrolls up reads pages too
    if (!isWanted() || (!(await loadOlderChatHistory(chat)) && isRead())) return
  }
}
