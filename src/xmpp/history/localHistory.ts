import { sameItems } from '@/core/sameItems'
import { contactOf, isRoomJid } from '@/core/session/contactOf'
import { signal } from '@/core/signal'
import { wait } from '@/core/wait'
import { errorText } from '@/core/errorText'
import { bareJid, isCabinRoom, isChatOf, peerOfKey } from '@/core/jid'
import { log } from '@/core/log/logger'
import { nextTask } from '@/core/nextTask'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { isSignalModeMessage } from '@/core/protocol/signalIds'
import type { ChatMessage } from '@/core/session/chatMessage'
import { deletedHere, forgetDeleted } from '@/core/session/deletedHere'
import { messageIds } from '@/core/session/messageIndex'
import { PLACE_STEP, placeOf } from '@/core/session/messageOrder'
import { useSession } from '@/core/session/sessionStore'
import { takeTexts } from '@/core/session/takeTexts'
import { storeTexts } from '@/core/session/conversation'
import { countAllTexts } from '@/core/session/unread'
import { noteAllThere, noteThere } from '@/xmpp/actions/takeReactions'
import { keepCalls, readCalls } from '@/xmpp/history/callRecords'
import { rememberChats, rememberedChats } from '@/xmpp/history/rememberedChats'
import { lastSent } from '@/xmpp/history/sentTexts'
import { ensureContact } from '@/xmpp/roster/roster'
import { type Chats, readMessages } from '@/xmpp/history/storedMessage'
import { activeTextOutbox } from '@/xmpp/outbox/textOutbox'

const HISTORY_SAVE_DELAY_MS = 1200
const LONGEST_SAVE_DELAY_MS = 10_000
const FIRST_RETRY_MS = 2000
const MAX_RETRY_MS = 60_000

let started = false
/** The account whose chats are loaded. */
let localHistoryOwner: string | null = null
/** Nothing is saved before it is loaded: a chat is stored as a whole, and what isn't loaded would be lost. */
let localHistoryReady = false
/** Increases with every load, so that a former one's answer is dropped. */
let loadNumber = 0
let lastSeen: Chats = {}
const removedWhileLoading = new Set<string>()
const pendingHistorySaves = new Map<string, ReturnType<typeof setTimeout>>()
const readyListeners = signal()

/** The shell itself stores the messages of the Signal mode. */
const storable = (messages: readonly ChatMessage[]): ChatMessage[] =>
  messages.filter((message) => !isSignalModeMessage(message))

// Writing

/** Answers whether the shell has stored the chat. What it refused is saved again later. */
async function saveChat(owner: string, chatKey: string, failure: string): Promise<boolean> {
  const bridge = platformBridge()
  const messages = useSession.getState().messages[chatKey]
  if (!messages || !bridge?.historyPut) return true
  try {
    const answer = await bridge.historyPut(owner, chatKey, storable(messages))
    if (answer.ok) return true
    log.warn('history', failure, { chatKey, error: answer.error })
  } catch (error) {
    log.warn('history', failure, { chatKey, error: errorText(error) })
  }
  if (owner === localHistoryOwner && !pendingHistorySaves.has(chatKey))
    scheduleChatHistorySave(owner, chatKey, MAX_RETRY_MS)
  return false
}

/**
 * The shell stores a chat as a whole. A year of a family's group has 36,000 texts, and holds the page up for a third of a
 * second each time: it isn't stored anew with every text.
 */
function saveDelay(chatKey: string): number {
  const count = useSession.getState().messages[chatKey]?.length ?? 0
  return Math.min(Math.max(HISTORY_SAVE_DELAY_MS, count / 4), LONGEST_SAVE_DELAY_MS)
}

function scheduleChatHistorySave(owner: string, chatKey: string, delay = saveDelay(chatKey)) {
  if (!platformBridge()?.historyPut) return
  if (delay > HISTORY_SAVE_DELAY_MS && pendingHistorySaves.has(chatKey)) return // or a lively one would never be
  clearTimeout(pendingHistorySaves.get(chatKey))
  const save = () => {
    pendingHistorySaves.delete(chatKey)
    void saveChat(owner, chatKey, 'save failed')
  }
  pendingHistorySaves.set(chatKey, setTimeout(save, delay))
}

function cancelPendingSaves(): string[] {
  const chatKeys = [...pendingHistorySaves.keys()]
  for (const timer of pendingHistorySaves.values()) clearTimeout(timer)
  pendingHistorySaves.clear()
  return chatKeys
}

function deleteStoredChat(owner: string, chatKey: string) {
  clearTimeout(pendingHistorySaves.get(chatKey))
  pendingHistorySaves.delete(chatKey)
  platformBridge()
    ?.historyDelete?.(owner, chatKey)
    .catch((error: unknown) => log.warn('history', 'delete failed', { chatKey, error: errorText(error) }))
}

/**
 * Writes everything that waits: before the program ends, and before the messages of an account leave the store.
 * Answers whether the shell now has all that is loaded; true where it keeps no history.
 */
export async function flushLocalHistoryNow(): Promise<boolean> {
  const owner = localHistoryOwner
  if (!owner || !platformBridge()?.historyPut) return true
  const chatKeys = cancelPendingSaves()
  if (!chatKeys.length) return localHistoryReady
  const saved = await Promise.all(chatKeys.map((chatKey) => saveChat(owner, chatKey, 'flush failed')))
  log.info('history', 'история дописана перед выходом', { chats: chatKeys.length })
  return localHistoryReady && !saved.includes(false)
}

/** The same while the program runs: each chat in a task of its own, so that the page isn't blocked. */
export async function flushLocalHistoryInTurn(): Promise<boolean> {
  const owner = localHistoryOwner
  const saves: Promise<boolean>[] = []
  for (const [chatKey] of Array.from(pendingHistorySaves)) {
    if (saves.length > 0) await nextTask()
    if (!owner || owner !== localHistoryOwner) return false
    clearTimeout(pendingHistorySaves.get(chatKey))
    pendingHistorySaves.delete(chatKey)
    saves.push(saveChat(owner, chatKey, 'flush failed'))
  }
  return !(await Promise.all(saves)).includes(false) && flushLocalHistoryNow()
}

// Loading

const isCurrent = (owner: string, load: number) => load === loadNumber && owner === localHistoryOwner

/** Everything stored for the account. Rejects when it can't be read. */
async function readStoredChats(owner: string): Promise<Chats> {
  const answer = await platformBridge()?.historyGetAll?.(owner)
  if (answer && !answer.ok) throw new Error(answer.error ?? 'history not readable')
  return Object.fromEntries(Object.entries(answer?.chats ?? {}).map(([chatKey, list]) => [chatKey, readMessages(list)]))
}

/** Tries until the answer comes or the account changes. */
async function readUntilLoaded(owner: string, load: number): Promise<Chats | undefined> {
  for (let delay = FIRST_RETRY_MS; isCurrent(owner, load); delay = Math.min(delay * 2, MAX_RETRY_MS)) {
    try {
      return await readStoredChats(owner)
    } catch (error) {
      if (isCurrent(owner, load)) log.warn('history', 'bulk load failed', { error: errorText(error) })
      await wait(delay)
    }
  }
  return undefined
}

/** Why a video note can't be sent again. */
export const RECORDING_LOST = 'Запись уже не в памяти. Снимите каку ещё раз.'
const WHY_NOT_SENT: Partial<Record<string, string>> = { text: 'Не отправилось', videonote: RECORDING_LOST }

/**
 * For a stored message that was being sent when the program was killed: it is still queued, the server has it, or the
 * user may send it again. It must not be shown as being sent for ever.
 */
function settled(message: ChatMessage, sent: ReadonlyMap<string, number>): ChatMessage {
  const outbox = activeTextOutbox()
  if (!message.mine || message.receipt !== 'sending' || outbox?.has(message.id)) return message
  // Dated by its sending: dated by its writing, it might count as read before it was sent.
  const ts = sent.get(message.id) ?? (outbox?.hasLeft(message.id) ? message.ts : undefined)
  const place = Math.max(placeOf(message), (ts ?? 0) * PLACE_STEP)
  if (ts !== undefined) return { ...message, ts, place, receipt: 'sent', encrypted: true, sendError: undefined }
  const sendError = WHY_NOT_SENT[message.mediaKind ?? '']
  return sendError ? { ...message, receipt: 'failed', sendError } : message
}

function takeStoredChats(owner: string, stored: Chats) {
  const { messages } = useSession.getState()
  const merged: Record<string, ChatMessage[]> = {}
  const sent = lastSent(owner)
  for (const [chatKey, copies] of Object.entries(stored)) {
    const list = messages[chatKey] ?? []
    const chat = { account: owner, peer: peerOfKey(owner, chatKey), list }
    const settledCopies = copies.map((message) => settled(message, sent))
    const next = takeTexts(chat, settledCopies, 'disk').list
    if (next !== list) merged[chatKey] = next
  }
  storeTexts(useSession.setState, useSession.getState, merged)
  for (const chatKey of Object.keys(merged)) noteAllThere(peerOfKey(owner, chatKey))
  for (const [chatKey, list] of Object.entries(useSession.getState().messages))
    if (list.length && isChatOf(owner, chatKey) && !sameItems(storable(list), stored[chatKey] ?? []))
      scheduleChatHistorySave(owner, chatKey)
}

function markReady() {
  localHistoryReady = true
  lastSeen = useSession.getState().messages
  readyListeners.tell()
}

const withoutRemoved = (stored: Chats): Chats =>
  Object.fromEntries(Object.entries(stored).filter(([chatKey]) => !removedWhileLoading.has(chatKey)))

async function loadLocalHistory(owner: string) {
  const load = ++loadNumber
  if (!platformBridge()?.historyGetAll) {
    markReady()
    const calls = await readCalls(owner)
    if (isCurrent(owner, load)) takeStoredChats(owner, withoutRemoved(calls))
    return
  }
  const stored = await readUntilLoaded(owner, load)
  if (!stored || !isCurrent(owner, load)) return
  for (const chatKey of removedWhileLoading) deleteStoredChat(owner, chatKey)
  countAllTexts()
  takeStoredChats(owner, withoutRemoved(stored))
  const lists = Object.values(stored).filter((list) => list.length > 0)
  log.info('history', 'local bulk load', {
    chats: lists.length,
    merged: lists.reduce((sum, list) => sum + list.length, 0),
  })
  markReady()
}

// Following the session store

function syncLocalHistory() {
  const { jid, messages } = useSession.getState()
  const owner = bareJid(jid) || null
  const before = lastSeen
  if (owner === localHistoryOwner && messages === before) return
  lastSeen = messages
  if (owner !== localHistoryOwner) {
    localHistoryOwner = owner
    localHistoryReady = false
    removedWhileLoading.clear()
    cancelPendingSaves()
    if (owner) void loadLocalHistory(owner)
    return
  }
  if (!owner) return
  const removed = Object.keys(before).filter((chatKey) => !Object.hasOwn(messages, chatKey))
  if (!platformBridge()?.historyPut) {
    const people = (chatKeys: string[]) =>
      chatKeys.map((key) => peerOfKey(owner, key)).filter((peer) => !isRoomJid(peer))
    const begun = Object.keys(messages).filter((chatKey) => !Object.hasOwn(before, chatKey))
    rememberChats(owner, people(begun), people(removed))
    keepCalls(owner, before, messages)
  }
  for (const chatKey of removed) removedWhileLoading.add(chatKey)
  if (!localHistoryReady) return
  for (const [chatKey, list] of Object.entries(messages))
    if (list !== before[chatKey]) scheduleChatHistorySave(owner, chatKey)
  for (const chatKey of removed) deleteStoredChat(owner, chatKey)
}

/** From now on, saves the current account's chats in the shell. */
export function initLocalHistory(): void {
  if (started) return
  started = true
  useSession.subscribe(syncLocalHistory)
  syncLocalHistory()
  log.info('history', 'local history sync init')
}

/** Whether the history of the current account is loaded. */
export const isLocalHistoryReady = (): boolean => localHistoryReady

/** Runs the listener once the history is loaded, at once when it is; the answer takes it back. */
export function onLocalHistoryReady(listener: () => void): () => void {
  if (localHistoryReady) {
    listener()
    return () => {}
  }
  const stop = readyListeners.subscribe(() => {
    stop()
    listener()
  })
  return stop
}

/** True once the history is loaded or when the shell keeps none, false when the time runs out first. */
export function waitForLocalHistory(ms: number): Promise<boolean> {
  if (!platformBridge()?.historyGetAll) return Promise.resolve(true)
  return new Promise((resolve) => {
    const timer = setTimeout(() => {
      stop()
      resolve(false)
    }, ms)
    const stop = onLocalHistoryReady(() => {
      clearTimeout(timer)
      resolve(true)
    })
  })
}

/** The account's people and groups with stored messages. */
function storedPeers(): string[] {
  const { jid, messages } = useSession.getState()
  const account = bareJid(jid)
  const chats = Object.keys(messages).filter((chatKey) => isChatOf(account, chatKey) && messages[chatKey]!.length > 0)
  return account ? chats.map((chatKey) => peerOfKey(account, chatKey)) : []
}

/** Lists stored chats with people who aren't in the roster, or with all while the roster isn't available. */
export function listStoredChats(): void {
  const people = storedPeers().filter((peer) => !isRoomJid(peer))
  for (const peer of [...people, ...rememberedChats(bareJid(useSession.getState().jid))]) ensureContact(peer)
}

/**
 * Lists the groups with stored messages while the bookmarks aren't available. The bookmarks bring their names later.
 */
export function listStoredGroups(): void {
  for (const room of storedPeers())
    if (isRoomJid(room) && !isCabinRoom(room) && !contactOf(room)) ensureContact(room, { kind: 'group' })
}

// Backups and transfer

/**
 * All chats of the account. Rejects rather than answering only a part of them; a plain page, which stores none, has
 * what it read from the archive.
 */
export async function exportAllHistory(): Promise<{ chats: Record<string, ChatMessage[]> }> {
  const { jid, messages } = useSession.getState()
  const account = bareJid(jid)
  // Once loaded, the session store holds everything.
  const stored = jid && !localHistoryReady ? await readStoredChats(account) : {}
  const chats = Object.keys({ ...stored, ...messages }).map((chatKey) => {
    const chat = { account, peer: peerOfKey(account, chatKey), list: storable(messages[chatKey] ?? []) }
    return [chatKey, takeTexts(chat, storable(stored[chatKey] ?? []), 'disk').list] as const
  })
  return { chats: Object.fromEntries(chats.filter(([, list]) => list.length > 0)) }
}

/** Merges the chats of a backup into the account's. They are stored like any others that change. */
export function importHistory(chats: Chats): { added: number; replaced: number } {
  const { jid, messages, allowChatBack } = useSession.getState()
  const account = bareJid(jid)
  const merged: Record<string, ChatMessage[]> = {}
  const imported: string[] = []
  let added = 0
  let replaced = 0
  const sent = lastSent(account)
  for (const [chatKey, conversation] of Object.entries(chats)) {
    if (account && !isChatOf(account, chatKey)) continue
    const peer = peerOfKey(account, chatKey)
    const isTakenBack = deletedHere('backup', account, peer)
    const saved = storable(readMessages(conversation)).filter((message) => !isTakenBack(message))
    if (!saved.length) continue
    imported.push(chatKey)
    forgetDeleted(account, peer, saved)
    allowChatBack(peer)
    const current = messages[chatKey] ?? []
    const copies = saved.map((message) => settled(message, sent))
    const next = takeTexts({ account, peer, list: current }, copies, 'backup').list
    if (next === current) continue
    merged[chatKey] = next
    added += Math.max(0, next.length - current.length)
    replaced++
  }
  storeTexts(useSession.setState, useSession.getState, merged)
  for (const chatKey of imported) {
    const peer = peerOfKey(account, chatKey)
    const known = new Set(messages[chatKey])
    const back = merged[chatKey]?.filter((message) => !known.has(message)) ?? []
    noteThere(peer, back.flatMap(messageIds)) // others may have taken them back since
    // Nobody enters a group again by himself that the user has left: its chat offers that.
    const isLeftGroup = isRoomJid(peer) && !isCabinRoom(peer) && !contactOf(peer)
    ensureContact(peer, isLeftGroup ? { kind: 'group', mucAbsence: 'gone' } : undefined)
  }
  return { added, replaced }
}
