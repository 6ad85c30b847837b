import {
  chatDraftTime,
  clearChatDraft,
  getChatDraft,
  putChatDraftIfEmpty,
  setChatDraft,
  setChatDraftDeferred,
} from '@/chat/drafts/chatDrafts'
import { getSignalChatDraft, putSignalChatDraftIfEmpty, setSignalChatDraft } from '@/chat/drafts/signalDrafts'
import { conversationKey } from '@/core/jid'
import { serverNow } from '@/core/serverTime'
import { useSession } from '@/core/session/sessionStore'
import type { SignalModeKind } from '@/xmpp/ports'

/** One chat as one account writes to it. */
export interface WritingPlace {
  /** Bare JID of the account; empty while nobody is signed in. */
  owner: string
  chat: string
  /** The channel that texts take; null for the ordinary one. */
  mode: SignalModeKind | null
}

export const placeKey = ({ owner, chat, mode }: WritingPlace): string => JSON.stringify([owner, chat, mode])

export const readComposerDraft = ({ owner, chat, mode }: WritingPlace): string =>
  owner && mode ? getSignalChatDraft(owner, chat) : getChatDraft(chat)

/**
 * The draft with which a composer opens. A browser that dies may forget that the field was emptied, for it writes its
 * storage late: a text that was sent since is no draft any more.
 */
export function openComposerDraft(place: WritingPlace): string {
  const { owner, chat, mode } = place
  const text = readComposerDraft(place)
  if (!owner || mode || !text) return text
  const writtenAt = chatDraftTime(chat) + serverNow() - Date.now()
  const said = useSession.getState().messages[conversationKey(owner, chat)] ?? []
  if (!said.some(({ mine, ts, body }) => mine && ts >= writtenAt && body === text.trim())) return text
  clearChatDraft(chat)
  return ''
}

export function writeComposerDraft({ owner, chat, mode }: WritingPlace, text: string, deferred = false): void {
  if (owner && mode) setSignalChatDraft(owner, chat, text)
  else if (deferred) setChatDraftDeferred(chat, text)
  else setChatDraft(chat, text)
}

/** Answers whether the text was kept; it never replaces another. */
export const putComposerDraftIfEmpty = ({ owner, chat, mode }: WritingPlace, text: string): boolean =>
  owner && mode ? putSignalChatDraftIfEmpty(owner, chat, text) : putChatDraftIfEmpty(chat, text)

/** The returned text first: what was typed meanwhile went on from there. */
export const beforeTyped = (returned: string, typed: string): string =>
  typed.trim() ? `${returned}\n${typed}` : returned

type OpenField = (place: WritingPlace, text: string) => boolean
const openFields = new Set<OpenField>()

/** Registers the field of an open composer: it answers whether it took a returned text. */
export function takeReturnedTexts(field: OpenField): () => void {
  openFields.add(field)
  return () => void openFields.delete(field)
}

/** Gives back a text that didn't leave: to the composer that shows the place, else to its draft. */
export function returnText(place: WritingPlace, text: string): void {
  if ([...openFields].some((take) => take(place, text))) return
  writeComposerDraft(place, beforeTyped(text, readComposerDraft(place)))
}
