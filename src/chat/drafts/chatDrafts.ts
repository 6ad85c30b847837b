import { draftCopy } from '@/chat/drafts/draftCopy'
import { fitsAsDraft, MAX_CHAT_DRAFTS, MAX_DRAFT_CHARS } from '@/chat/drafts/draftLimits'
import { forgetSignalDrafts } from '@/chat/drafts/signalDrafts'
import { decisionsRestored } from '@/core/decisionCopy'
import { bareJid } from '@/core/jid'
import { parseJson, recordOf } from '@/core/json'
import { useSession } from '@/core/session/sessionStore'
import { signal } from '@/core/signal'
import { holdItem, readItem, writeItem } from '@/core/storedItem'

interface ChatDraftEntry {
  text: string
  /** When it was last changed, in milliseconds. */
  at: number
}

type Drafts = Readonly<Record<string, ChatDraftEntry>>

const KEY = 'tremzor.chatDrafts'
const keyOf = (account: string) => `${KEY}.${account}`
const SAVE_DELAY_MS = 300

/** Those of the account that is signed in on this page. */
let drafts: Drafts | undefined
let owner = ''
let dirty = false
let saveTimer: ReturnType<typeof setTimeout> | undefined
let savesWhenHidden = false

export const draftKey = (chat: string): string => bareJid(chat)

const isEntry = (entry: unknown): entry is ChatDraftEntry =>
  typeof (entry as Partial<ChatDraftEntry> | null)?.text === 'string'

function parseDrafts(text: string | null): Drafts {
  const stored = Object.entries(recordOf(parseJson(text ?? '')))
  return Object.fromEntries(stored.filter((entry): entry is [string, ChatDraftEntry] => isEntry(entry[1])))
}

const readDrafts = (account: string) => parseDrafts(readItem(keyOf(account)))

/** Earlier versions had one map for everybody, with its owner beside it; before that, it named none. */
function takeFormerMap(account: string): void {
  const ownerKey = keyOf('owner')
  const former = readItem(KEY)
  if (!account || former === null || (readItem(ownerKey) || account) !== account) return
  const all = { ...readDrafts(account), ...parseDrafts(former) }
  for (const key of [KEY, ownerKey]) writeItem(key, null) // first: the storage may be full
  holdItem(keyOf(account), JSON.stringify(all))
}

function currentDrafts(): Drafts {
  const account = bareJid(useSession.getState().jid)
  if (drafts && owner === account) return drafts
  flushChatDrafts()
  takeFormerMap(account)
  owner = account
  drafts = readDrafts(account)
  void copyAgain(account)
  return drafts
}

const copy = draftCopy((account, text) => {
  if (account === owner) drafts = undefined
  return holdItem(keyOf(account), text || null)
})

/** What was typed right before a page closed isn't in the copy: encryption takes longer than that page had. */
async function copyAgain(account: string): Promise<void> {
  await decisionsRestored()
  if (account === owner && !copy.isChangedHere(account) && Object.keys(currentDrafts()).length > 0)
    save(currentDrafts())
}

/** Another tab wrote on in a draft, or sent it. */
export const draftFollowed = signal<[chat: string, former: string, text: string]>()

/** Another tab stored its drafts. Unless they are taken over, the next save of this one undoes what was done there. */
function followOtherTab({ key, oldValue, newValue }: StorageEvent): void {
  if (key !== keyOf(owner) || !drafts) return
  const [before, after] = [parseDrafts(oldValue), parseDrafts(newValue)]
  const next: Record<string, ChatDraftEntry> = { ...drafts }
  for (const [chat, entry] of Object.entries(after)) if (entry.at > (next[chat]?.at ?? -Infinity)) next[chat] = entry
  for (const [chat, { at }] of Object.entries(before)) if (!after[chat] && next[chat]?.at === at) delete next[chat]
  const known = drafts
  drafts = next
  if (newValue === null) return // somebody signed out there
  for (const [chat, { text }] of Object.entries(known))
    if (next[chat]?.text !== text) draftFollowed.tell(chat, text, next[chat]?.text ?? '')
}
if (typeof window !== 'undefined') window.addEventListener('storage', followOtherTab)

function stopSaving(): void {
  clearTimeout(saveTimer)
  dirty = false
}

/** In memory a draft stays whole: whoever looks into another chat finds it as it was. */
const cutLongTexts = (_key: string, value: unknown): unknown =>
  typeof value === 'string' ? value.slice(0, MAX_DRAFT_CHARS) : value

function save(next: Drafts): void {
  stopSaving()
  drafts = next
  const text = JSON.stringify(next, cutLongTexts)
  void copy.save(owner, text === '{}' ? '' : text, holdItem(keyOf(owner), text))
}

export const getChatDraft = (chat: string): string => currentDrafts()[draftKey(chat)]?.text ?? ''

/** When the draft was last changed, by the clock of this device. */
export const chatDraftTime = (chat: string): number => currentDrafts()[draftKey(chat)]?.at ?? 0

/** The drafts after a change; none when the text is there already. */
function trimChatDrafts(chat: string, text: string, at: number): Drafts | undefined {
  const key = draftKey(chat)
  const before = currentDrafts()
  if (!key) return undefined
  if (!text.trim()) {
    if (!(key in before)) return undefined
    const { [key]: _gone, ...left } = before
    return left
  }
  if (before[key]?.text === text) return undefined
  const next: Record<string, ChatDraftEntry> = { ...before, [key]: { text, at } }
  const keys = Object.keys(next)
  const surplus = keys.length - MAX_CHAT_DRAFTS
  if (surplus > 0)
    for (const old of keys.toSorted((a, b) => next[a]!.at - next[b]!.at).slice(0, surplus)) delete next[old]
  return next
}

/** Stores the draft at once; a blank text removes it. */
export function setChatDraft(chat: string, text: string, at = Date.now()): void {
  const next = trimChatDrafts(chat, text, at)
  if (next) save(next)
  else flushChatDrafts()
}

/** For every key press: stored once the user pauses. */
export function setChatDraftDeferred(chat: string, text: string, at = Date.now()): void {
  const next = trimChatDrafts(chat, text, at)
  if (!next) return
  drafts = next
  dirty = true
  clearTimeout(saveTimer)
  saveTimer = setTimeout(flushChatDrafts, SAVE_DELAY_MS)
  if (savesWhenHidden) return
  savesWhenHidden = true
  window.addEventListener('pagehide', flushChatDrafts)
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) flushChatDrafts()
  })
}

export function flushChatDrafts(): void {
  if (dirty && drafts) save(drafts)
}

export const clearChatDraft = (chat: string): void => setChatDraft(chat, '')

/** Answers whether the text was kept; it never replaces another. */
export function putChatDraftIfEmpty(chat: string, text: string): boolean {
  const free = Object.keys(currentDrafts()).length < MAX_CHAT_DRAFTS && !getChatDraft(chat)
  if (!draftKey(chat) || !free || !fitsAsDraft(text)) return false
  setChatDraft(chat, text)
  return true
}

/** Whoever signs out leaves none of his own. Those of others who use this device stay. */
export function clearAllChatDrafts(): void {
  forgetSignalDrafts()
  currentDrafts()
  stopSaving()
  drafts = {}
  writeItem(keyOf(owner), null) // what can't be removed can't have been written
  void copy.save(owner, '', true)
}

/** The next read loads the stored drafts again. */
export function resetChatDraftCache(): void {
  drafts = undefined
}
