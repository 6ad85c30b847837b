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

export function openNoteDraft(note: Omit<NoteDraft, 'id'>): void {
  const title = note.title.slice(0, TRE_NOTE_MAX_TITLE)
  noteDraftStore.setState({ draft: { ...note, title, body: note.body.slice(0, TRE_NOTE_MAX_BODY), id: ++forms } })
}

/** Does nothing once the draft is another one. */
export function changeNoteDraft(id: number, change: Partial<Omit<NoteDraft, 'id'>>): void {
  const { draft } = noteDraftStore.getState()
  if (draft?.id === id) noteDraftStore.setState({ draft: { ...draft, ...change } })
}

export const closeNoteDraft = (): void => noteDraftStore.setState({ draft: null })

/** Then no other note can be begun. */
export function hasNoteText(): boolean {
  const { draft } = noteDraftStore.getState()
  return Boolean(draft?.title.trim() || draft?.body.trim())
}

export function dropEmptyNoteDraft(): void {
  if (!hasNoteText()) closeNoteDraft()
}
