import { conditionOf } from '@/core/errorText'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { nextTask } from '@/core/nextTask'
import { inOneChange } from '@/core/observableStore'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { type ArchiveClock, createArchiveClock } from '@/core/places/archiveClock'
import { createForwardPlaces, type ForwardPlaces } from '@/core/places/forwardPlaces'
import { serverNow } from '@/core/serverTime'
import type { ChatMessage } from '@/core/session/chatMessage'
import { messageIds } from '@/core/session/messageIndex'
import { setArchiveCatchUpActive } from '@/core/session/archiveCatchUpActive'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { noteThere, takeReactions } from '@/xmpp/actions/takeReactions'
import { callsToldUpTo, isCallForUs, mayStillRing, storedCall, takeCallOutcomes } from '@/xmpp/archive/archivedCalls'
import {
  applyArchivedAction,
  type ArchivedAction,
  asArchived,
  readElsewhere,
  readEntry,
  replacementQueue,
  storeReplacement,
  takePeersReceipt,
  timedBy,
} from '@/xmpp/archive/archivedMessages'
import {
  type ArchiveItem,
  type ArchiveOwner,
  type ArchivePage,
  captureArchiveQuery,
  queryArchive,
  SMALL_PAGE,
} from '@/xmpp/archive/archiveQuery'
import { openReactions } from '@/xmpp/archive/archivedReactions'
import { closeDirectGaps, noteFilledTo } from '@/xmpp/archive/historyGaps'
import { type LostTexts, watchLostTexts } from '@/xmpp/archive/lostTexts'
import { beginToMiss, noteMissed } from '@/xmpp/archive/missedTexts'
import { isLastPage, readAhead } from '@/xmpp/archive/readAhead'
import { liveStanzaBufferOf } from '@/xmpp/archive/startupBuffer'
import {
  loadArchiveSyncPoint,
  mergeArchiveSyncPoints,
  saveArchiveSyncPoint,
  setArchiveBack,
  timesArchiveSetBack,
  type WaitingPoint,
} from '@/xmpp/archive/syncPoint'
import type { XmppClient } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { flushLocalHistoryInTurn } from '@/xmpp/history/localHistory'
import { applyPendingMds } from '@/xmpp/markers/displayedSync'
import { readIfViewed } from '@/xmpp/notify/notificationPolicy'
import { callsWhileAway, encryption } from '@/xmpp/ports'
import { hasKeyForThisDevice } from '@/xmpp/receiving/deviceKeys'
import { senderDeviceOf } from '@/xmpp/receiving/envelope'
import { chatOf } from '@/xmpp/receiving/messageElement'
import type { Occasion, Reading } from '@/xmpp/receiving/parsedMessage'

/*
 * The archive is read from the sync point on. That one moves as soon as what was read is stored, so that a line which breaks
 * all the time also gets to the end:
 *
 * | An entry that                                    | leaves the sync point                            |
 * | ------------------------------------------------ | ------------------------------------------------ |
 * | was read, or never opens here                    | after it                                         |
 * | may open later, or is a call that may still ring | before it, for the next run (`stopped`)          |
 * | opens once the user trusts its device            | after it, and a second one before it (`waiting`) |
 *
 * Where the point helps no more, as after a backup with other keys, reading begins further back (`restarting`).
 */

const CATCHUP_DAYS = 14
const CATCHUP_MAX_PAGES = 25
const DAY_MS = 24 * 60 * 60 * 1000
const FRESH_MS = 30_000
/** A run saves its sync point this often, or it would never get further over a connection that breaks all the time. */
const SAVE_MS = 5000

interface CatchUpResult {
  pages: number
  added: number
}

const NOTHING: CatchUpResult = { pages: 0, added: 0 }

/** How far this run has read the archive. */
interface Progress {
  newestId?: string
  newestTs: number
  /** Set by a message that may be decrypted later: the sync point stays before it. */
  stopped: boolean
  /** Before what opens with the user's word on a device alone. */
  waiting: readonly WaitingPoint[]
}

function advance(progress: Progress, { archiveId, ts }: ArchiveItem): void {
  if (progress.stopped) return
  if (archiveId) progress.newestId = archiveId
  progress.newestTs = Math.max(progress.newestTs, ts ?? 0)
}

const hasReadableCopy = (peer: string, message: ChatMessage): boolean =>
  messagesWith(peer).some(
    (stored) =>
      stored.id === message.id &&
      stored.mine === message.mine &&
      stored.encrypted === true &&
      !stored.omemoError &&
      !stored.retracted &&
      bareJid(stored.from) === bareJid(message.from) &&
      bareJid(stored.to) === bareJid(message.to),
  )

interface Run {
  account: string
  /** Calls up to then are no news. */
  callsSince: number
  owner: ArchiveOwner
  occasion: Occasion
  clock: ArchiveClock
  places: ForwardPlaces
  lost: LostTexts
  progress: Progress
  result: CatchUpResult
}

/** An archive entry that was decrypted and waits to be stored with its page. */
interface ReadItem {
  item: ArchiveItem
  reading: Reading
}

async function readItem(
  { account, owner, occasion }: Run,
  item: ArchiveItem,
  defer: ReturnType<typeof replacementQueue>['defer'],
): Promise<ReadItem> {
  // Rooms have archives of their own.
  if (item.msg.attrs.type === 'groupchat') return { item, reading: { kind: 'consumed' } }
  const reading = await readEntry(item, account, {
    meBare: account,
    occasion,
    deferRecoveryReplacement: defer,
  })
  owner.check()
  return { item, reading }
}

/**
 * Places the page's texts in the chats as these are now: another read of the archive may have finished meanwhile. Each
 * chat changes once, or a thousand missed texts would be counted a thousand times. Answers what each entry became.
 */
function storeTexts({ account, places, result }: Run, page: readonly ReadItem[]): Map<ReadItem, ChatMessage> {
  places.noteRead(page.map(({ item }) => item.archiveId))
  const byChat = new Map<string, { read: ReadItem; message: ChatMessage }[]>()
  for (const read of page) {
    const { item, reading } = read
    const chat = chatOf(item.msg, account)
    if ((reading.kind !== 'text' && reading.kind !== 'known') || !chat) continue
    const { mine, omemoError } = reading.msg
    const message = asArchived(reading.msg, item.archiveId, mine && !omemoError ? 'delivered' : undefined)
    byChat.set(chat, [...(byChat.get(chat) ?? []), { read, message }])
  }
  const stored = new Map<ReadItem, ChatMessage>()
  for (const [chat, found] of byChat) {
    const messages = places.place(
      chat,
      found.map(({ message }) => message),
    )
    noteFilledTo(chat, messages.at(-1)!.place ?? 0)
    const added = useSession.getState().addMessages(chat, messages)
    result.added += added.length
    for (const message of added) noteThere(chat, messageIds(message))
    noteMissed(chat, added)
    for (const [n, { read }] of found.entries()) stored.set(read, messages[n]!)
  }
  return stored
}

/** A plain page has to read it anew at each start to show that it waits. */
const waitsForDecision = ({ omemoTrustHelp }: ChatMessage) =>
  omemoTrustHelp === true && platformBridge()?.historyPut !== undefined

/** Nobody's friends have so many undecided devices. Who makes them up must not fill the storage: `readAwaited` finds the rest. */
const MOST_AWAITED = 100

function noteWaiting(progress: Progress, message: ArchiveItem['msg']): void {
  const [author, writer] = [bareJid(message.attrs.from), senderDeviceOf(message)]
  const { waiting, newestId, newestTs } = progress
  const isNoted = waiting.some((point) => point.author === author && point.writer === writer)
  if (isNoted || waiting.length >= MOST_AWAITED || !writer || !encryption.awaitsDecision(author, writer)) return
  progress.waiting = [...waiting, { lastId: newestId, lastTs: newestTs, author, writer }]
}

/** An edit or a retraction is answered, and waits for the end of its page. `text`: what the entry became in its chat. */
function takeItem({ account, progress }: Run, { item, reading }: ReadItem, text?: ChatMessage) {
  const peer = chatOf(item.msg, account)
  const isClosed = text?.omemoError && hasKeyForThisDevice(item.msg) && !hasReadableCopy(peer, text)
  if (isClosed && waitsForDecision(text)) noteWaiting(progress, item.msg)
  else if (isClosed || reading.kind === 'blocked') progress.stopped = true
  advance(progress, item)
  return reading.kind === 'action' ? { peer, parsed: reading } : undefined
}

/** Groups have archives of their own. */
const ofPeople = (items: readonly ArchiveItem[]) => items.filter(({ msg }) => msg.attrs.type !== 'groupchat')

async function takePage(run: Run, items: readonly ArchiveItem[]): Promise<void> {
  const { account, owner, progress, result, callsSince } = run
  run.lost.noteRead(items)
  const { defer, queue } = replacementQueue()
  const readMarks: { chat: string; id: string }[] = []
  await encryption.openTogether(ofPeople(items))
  owner.check()
  const page: ReadItem[] = []
  for (const item of items) page.push(await readItem(run, timedBy(run.clock, chatOf(item.msg, account), item), defer))
  await takeCallOutcomes(items, account)
  const { reactions, awaited } = await openReactions(ofPeople(items), account)
  owner.check()
  for (const message of awaited) noteWaiting(progress, message)
  const calls = items.filter((item) => isCallForUs(item, account))
  const ringing = new Set(calls.filter(mayStillRing).map(({ archiveId }) => archiveId))
  const { activeJid } = useSession.getState()
  if (activeJid) readIfViewed(activeJid)
  inOneChange(() => {
    const texts = storeTexts(run, page)
    const actions: ArchivedAction[] = []
    for (const read of page) {
      const { item } = read
      const mark = readElsewhere(item.msg, account)
      if (ringing.has(item.archiveId)) progress.stopped = true
      if (mark) readMarks.push(mark)
      if (mark || item.msg.attrs.type === 'groupchat' || takePeersReceipt(item.msg, account)) advance(progress, item)
      else {
        const action = takeItem(run, read, texts.get(read))
        if (action) actions.push(action)
      }
    }
    for (const action of actions) applyArchivedAction(action)
    takeReactions(reactions)
  })
  for (const replacement of queue) {
    const reading = await replacement()
    owner.check()
    if (reading.kind === 'text' && storeReplacement(reading).isNew) result.added += 1
  }
  inOneChange(() => {
    for (const { chat, id } of readMarks) useSession.getState().markReadUpTo(chat, id)
  })
  const news = calls.filter(({ archiveId, ts = 0 }) => ringing.has(archiveId) || ts > callsSince)
  if (news.length) callsWhileAway(news.map(storedCall), items.at(-1)!.ts)
}

function startTime(lastTs: number | undefined): string {
  const now = serverNow()
  const oldest = now - CATCHUP_DAYS * DAY_MS
  const known = lastTs && lastTs <= now ? lastTs - DAY_MS : 0
  return new Date(Math.max(oldest, known)).toISOString()
}

const isUnknownCursor = (error: unknown) => conditionOf(error) === 'item-not-found'

async function areKeysSaved(account: string): Promise<boolean> {
  try {
    await encryption.saveWaitingKeys(account)
    return true
  } catch (error) {
    log.warn('mam', 'keys not saved', error)
    setArchiveBack()
    return false
  }
}

/**
 * Reads the archive since the sync point. It begins anew, up to 14 days back, where that point is of no use: the server
 * doesn't know it any more, this device has other keys now, or an early version stored it for what had come live.
 * Answers `capped` when more is left after the last page allowed, and `whole` when it was read to its end.
 */
async function runArchiveCatchUp(
  client: XmppClient,
  account: string,
  owner: ArchiveOwner,
  lost: LostTexts,
  callsSince: number,
  isPointUnknown = false,
): Promise<CatchUpResult & { capped: boolean; whole: boolean }> {
  const keysLoaded = liveStanzaBufferOf(client)
  if (keysLoaded && !(await keysLoaded)) return { ...NOTHING, capped: false, whole: false }
  owner.check()
  const taken = loadArchiveSyncPoint(account)
  const device = encryption.getDeviceId() ?? taken.device
  // A restored backup can decrypt messages that the device's former keys couldn't.
  const otherKeys = taken.device !== undefined && taken.device !== device
  const known = otherKeys ? {} : taken
  const start = startTime(known.lastTs)
  const restarting = isPointUnknown || otherKeys || (Boolean(known.lastId ?? known.lastTs) && !known.archiveOnly)
  let cursor = restarting ? undefined : known.lastId
  const begins = (cursor && known.lastTs) || Date.parse(start)
  lost.noteStart(begins)
  const run: Run = {
    account,
    callsSince,
    owner,
    lost,
    occasion: restarting ? 'again' : 'missed',
    clock: createArchiveClock(),
    places: createForwardPlaces(account, begins),
    progress: {
      newestId: cursor,
      newestTs: restarting ? 0 : (known.lastTs ?? 0),
      stopped: false,
      waiting: (!restarting && known.waiting) || [],
    },
    result: { ...NOTHING },
  }
  log.marker('MAM_CATCHUP_START', cursor ? `after:${cursor}` : `start:${start}`)

  const ask = async (after: string | undefined, max: number) => {
    owner.check()
    return queryArchive(client, {
      prefix: 'mamc',
      max,
      ...(after ? { after } : { filter: { start } }),
    })
  }
  const setBack = timesArchiveSetBack()
  /** Saves the sync point; answers whether that worked. */
  const saveProgress = async (lastId: string | undefined): Promise<boolean> => {
    const newest = { lastId, lastTs: run.progress.newestTs }
    const merged = mergeArchiveSyncPoints(restarting ? {} : loadArchiveSyncPoint(account), newest)
    // If the archive is empty so far, whatever comes next is new.
    const point = merged ?? (run.result.pages > 0 ? { lastTs: Date.parse(start) } : null)
    // What lies before the point isn't read again: it must be stored first, or a crash now would lose it.
    const stored = point !== null && (await flushLocalHistoryInTurn()) && (await areKeysSaved(account)) && owner.current
    if (!stored || setBack !== timesArchiveSetBack()) return false
    const { waiting } = run.progress
    saveArchiveSyncPoint(account, { ...point, archiveOnly: true, device, waiting })
    return true
  }
  let savedAt = Date.now()
  let capped = false
  let whole = false
  const nextPage = readAhead(ask, cursor, CATCHUP_MAX_PAGES)
  while (!whole && !capped) {
    let page: ArchivePage
    try {
      page = await nextPage()
    } catch (error) {
      owner.check()
      if (cursor && run.result.pages === 0 && isUnknownCursor(error))
        return runArchiveCatchUp(client, account, owner, lost, callsSince, true)
      log.warn('mam', 'catchup page failed', { error })
      break
    }
    owner.check()
    run.result.pages += 1
    whole = isLastPage(page, cursor)
    if (!whole) cursor = page.last
    capped = !whole && run.result.pages === CATCHUP_MAX_PAGES
    // A large page at once would hold the screen up.
    for (let from = 0; from < page.items.length; from += SMALL_PAGE) {
      await takePage(run, page.items.slice(from, from + SMALL_PAGE))
      if (Date.now() - savedAt >= SAVE_MS) {
        await saveProgress(run.progress.newestId)
        savedAt = Date.now()
      }
      await nextTask()
    }
    if (whole) callsWhileAway([])
  }

  owner.check()
  // A run that reached its limit must not read the same pages for ever, whatever couldn't be decrypted in them.
  const stored = await saveProgress(capped ? cursor : run.progress.newestId)
  applyPendingMds()
  log.marker('MAM_CATCHUP_DONE', run.result)
  return { ...run.result, capped: capped && stored, whole }
}

let running: { owner: ArchiveOwner; promise: Promise<CatchUpResult> } | undefined
let lastStart: { owner: ArchiveOwner; at: number } | undefined

async function catchUpWhole(client: XmppClient, account: string, owner: ArchiveOwner): Promise<CatchUpResult> {
  const total = { ...NOTHING }
  const lost = watchLostTexts(account)
  const callsSince = callsToldUpTo(account)
  for (;;) {
    const { capped, whole, pages, added } = await runArchiveCatchUp(client, account, owner, lost, callsSince)
    total.pages += pages
    total.added += added
    if (whole) await lost.sendAgain(owner).catch((error: unknown) => log.warn('mam', 'lost texts not known', error))
    if (!capped || !owner.current) return total
  }
}

/** Brings back every one-to-one message since the last time. One run per connection. */
export function catchUpArchive(): Promise<CatchUpResult> {
  const client = getXmpp()
  const account = bareJid(useSession.getState().jid)
  if (!client || !account) return Promise.resolve(NOTHING)
  if (running?.owner.current) return running.promise
  const owner = captureArchiveQuery()
  beginToMiss()
  setArchiveCatchUpActive(true)
  const promise = catchUpWhole(client, account, owner).finally(() => {
    if (running?.owner !== owner) return
    running = undefined
    if (!owner.current) return
    setArchiveCatchUpActive(false)
    closeDirectGaps()
  })
  running = { owner, promise }
  lastStart = { owner, at: Date.now() }
  return promise
}

/** Reads again, after a run that is under way: messages that it skipped may be readable now. */
export async function catchUpArchiveAgain(): Promise<CatchUpResult> {
  await running?.promise.catch(() => {})
  return catchUpArchive()
}

/** The same after the connection recovered, unless a run began moments ago. */
export function catchUpArchiveIfStale(): Promise<CatchUpResult> {
  const fresh = lastStart?.owner.current && Date.now() - lastStart.at < FRESH_MS
  return fresh ? Promise.resolve(NOTHING) : catchUpArchive()
}
