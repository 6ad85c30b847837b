import { fitsAsDraft, MAX_CHAT_DRAFTS, MAX_DRAFT_CHARS } from '@/chat/drafts/draftLimits'
import { bareJid } from '@/core/jid'

/** Drafts of chats in Signal mode, the oldest first. They never touch the disk. */
const drafts = new Map<string, string>()

const keyOf = (account: string, peer: string) => JSON.stringify([bareJid(account), bareJid(peer)])

export const getSignalChatDraft = (account: string, peer: string): string => drafts.get(keyOf(account, peer)) ?? ''

export function setSignalChatDraft(account: string, peer: string, text: string): void {
  const key = keyOf(account, peer)
  drafts.delete(key)
  if (!text.trim()) return
  const [oldest] = drafts.keys()
  if (drafts.size >= MAX_CHAT_DRAFTS && oldest !== undefined) drafts.delete(oldest)
  drafts.set(key, text.slice(0, MAX_DRAFT_CHARS))
}

/** Answers whether the text was kept; it never replaces another. */
export function putSignalChatDraftIfEmpty(account: string, peer: string, text: string): boolean {
  const free = drafts.size < MAX_CHAT_DRAFTS && !getSignalChatDraft(account, peer)
  if (!free || !fitsAsDraft(text)) return false
  setSignalChatDraft(account, peer, text)
  return true
}

export const forgetSignalDrafts = (): void => drafts.clear()
