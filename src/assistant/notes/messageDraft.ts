import type { Note } from '@/notes/store/vaultFormat'
import { perAccountStore } from '@/core/account/perAccount'

export const QUERY_MAX_CHARS = 150

/** A message that is being made of a note. */
export interface MessageDraft {
  noteQuery: string
  chatQuery: string
  note?: Note
  chat?: { jid: string; name: string }
  text: string
}

/** It lies beside its form: whoever looks at another tab or closes the panel finds it again. */
export const messageDraftStore = perAccountStore<MessageDraft>(() => ({ noteQuery: '', chatQuery: '', text: '' }))

export const beginMessageDraft = (note: string, contact: string): void =>
  messageDraftStore.setState(
    { noteQuery: note.slice(0, QUERY_MAX_CHARS), chatQuery: contact.slice(0, QUERY_MAX_CHARS), text: '' },
    true,
  )
