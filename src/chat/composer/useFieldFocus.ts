import { type RefObject, useEffect, useRef } from 'react'
import { keepMarked } from '@/chat/actions/copyMessage'
import { replyDraftStore } from '@/chat/drafts/replyDraft'
import { typesOnScreen } from '@/core/platform/detect'
import { holdLetters } from '@/core/window/writing'

/** Always waits a frame, since menus and dialogs give the focus back when they close. Answers its undo. */
function focusSoon(field: RefObject<HTMLElement | null>): () => void {
  const frame = requestAnimationFrame(() => field.current?.focus())
  return () => cancelAnimationFrame(frame)
}

/**
 * Puts the focus where one would type next: when the chat opens, when a message is to be answered, and when the
 * composer was `occupied` with a recording or a sending. Answers how to do it by hand.
 */
export function useFieldFocus(
  field: RefObject<HTMLTextAreaElement | null>,
  atOnce: boolean,
  occupied: boolean,
): () => void {
  useEffect(() => holdLetters(field.current!), [field])
  // On a phone one reads first: the keyboard would cover what is new.
  useEffect(() => (atOnce && !typesOnScreen() ? focusSoon(field) : undefined), [field, atOnce])

  const reply = replyDraftStore((draft) => draft.reply)
  // The store is asked again: the reply of the chat that was open before has just been cleared.
  useEffect(() => {
    if (!reply || !replyDraftStore.getState().reply) return
    const undo = [keepMarked(field.current!), focusSoon(field)]
    return () => undo.forEach((each) => each())
  }, [field, reply])

  const wasOccupied = useRef(false)
  useEffect(() => {
    const freed = wasOccupied.current && !occupied
    wasOccupied.current = occupied
    // Not from where the user went on meanwhile, and no keyboard that nobody asked for.
    const unused = document.activeElement === document.body || document.activeElement?.closest('.composer')
    return freed && unused && !typesOnScreen() ? focusSoon(field) : undefined
  }, [field, occupied])

  return () => void focusSoon(field)
}
