import { assistantAccount } from '@/assistant/account'
import { getChatDraft, setChatDraftDeferred } from '@/chat/drafts/chatDrafts'
import { MAX_DRAFT_CHARS } from '@/chat/drafts/draftLimits'
import { observableStore } from '@/core/observableStore'

export const TRE_NOTE_MAX_TITLE = 150
export const TRE_NOTE_MAX_BODY = 24_000

export interface NoteDraft {
  /** Another one is another form. */
  id: number
  title: string
  body: string
  /** It fills by dictation. */
  handsFree: boolean
}

/**
 * The note that is being written in the panel. It lies beside the conversation: a dictated text must outlive whatever
 * closes or empties that.
 */
export const noteDraftStore = observableStore((): { draft: NoteDraft | null } => ({ draft: null }))

let forms = 0

/** Kept as the draft of a chat is, in two of them: a long note has more room than a message. */
const PARTS = ['tre-note-1', 'tre-note-2'] as const

/** Once the user pauses. */
function keepNoteDraft(): void {
  if (!assistantAccount()) return
  const { draft } = noteDraftStore.getState()
  const text = draft && hasNoteText() ? `${draft.title}\n${draft.body}` : ''
  for (const [index, part] of PARTS.entries())
    setChatDraftDeferred(part, text.slice(index * MAX_DRAFT_CHARS, (index + 1) * MAX_DRAFT_CHARS))
}

/** After a reload, or when its writer comes back. */
export function restoreNoteDraft(): void {
  const text = PARTS.map(getChatDraft).join('')
  if (noteDraftStore.getState().draft || !assistantAccount() || !text) return
  const end = text.indexOf('\n')
  const draft = { title: text.slice(0, end), body: text.slice(end + 1), handsFree: false, id: ++forms }
  noteDraftStore.setState({ draft })
}

export function openNoteDraft(note: Omit<NoteDraft, 'id'>): void {
  // What is too long for a title was meant as the text.
  const isTitle = note.title.length <= TRE_NOTE_MAX_TITLE
  const text = isTitle ? note.body : `${note.title} ${note.body}`.trim()
  const fields = { title: isTitle ? note.title : '', body: text.slice(0, TRE_NOTE_MAX_BODY) }
  noteDraftStore.setState({ draft: { ...note, ...fields, id: ++forms } })
  keepNoteDraft()
}

/** Does nothing once the draft is another one. */
export function changeNoteDraft(id: number, change: Partial<Omit<NoteDraft, 'id'>>): void {
  const { draft } = noteDraftStore.getState()
  if (draft?.id !== id) return
  noteDraftStore.setState({ draft: { ...draft, ...change } })
  keepNoteDraft()
}

export function closeNoteDraft(): void {
  leaveNoteDraft()
  keepNoteDraft()
}

/** Its writer may come back. */
export const leaveNoteDraft = (): void => noteDraftStore.setState({ draft: null })

/** Then no other note can be begun. */
export function hasNoteText(): boolean {
  const { draft } = noteDraftStore.getState()
  return Boolean(draft?.title.trim() || draft?.body.trim())
}

export function dropEmptyNoteDraft(): void {
  if (noteDraftStore.getState().draft && !hasNoteText()) closeNoteDraft()
}
