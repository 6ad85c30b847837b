import { type RefObject, useEffect } from 'react'
import { replyDraftStore } from '@/chat/drafts/replyDraft'

/**
 * Puts the focus where one would type next: when the chat opens, and when a message is to be answered. Answers how to
 * do it by hand. It always waits a frame, since menus and dialogs give the focus back when they close.
 */
export function useFieldFocus(field: RefObject<HTMLTextAreaElement | null>, atOnce: boolean): () => void {
  const reply = replyDraftStore((draft) => draft.reply)
  useEffect(() => {
    if (!atOnce && !replyDraftStore.getState().reply) return
    const frame = requestAnimationFrame(() => field.current?.focus())
    return () => cancelAnimationFrame(frame)
  }, [field, atOnce, reply])
  return () => void requestAnimationFrame(() => field.current?.focus())
}
