import { useLayoutEffect, useRef } from 'react'
import { useShown, type WorkspaceState } from '@/notes/screen/workspace'

/** The caret, and how far the text was scrolled while one wrote and while one read. */
type NotePlace = { caret: number } & Record<WorkspaceState['mode'], number>

/** Where each note was left. */
const places = new Map<string, NotePlace>()

function placeOf(id: string): NotePlace {
  const place = places.get(id) ?? { caret: 0, source: 0, read: 0 }
  places.set(id, place)
  return place
}

/** Whoever looked at something else finds a note as he left it. Answers the refs of its page and of its text field. */
export function useNotePlace(id: string) {
  const page = useRef<HTMLDivElement>(null)
  const text = useRef<HTMLTextAreaElement>(null)
  const mode = useShown((state) => state.mode)
  const pane = useShown((state) => state.pane) // a narrow window hides the note behind its list
  useLayoutEffect(() => {
    const place = placeOf(id)
    const area = text.current!
    area.setSelectionRange(place.caret, place.caret)
    return () => {
      place.caret = area.selectionEnd
    }
  }, [id])
  useLayoutEffect(() => {
    const place = placeOf(id)
    const scrolled = mode === 'source' ? text.current! : page.current!
    scrolled.scrollTop = place[mode]
    const keep = () => {
      if (scrolled.clientHeight > 0) place[mode] = scrolled.scrollTop
    }
    scrolled.addEventListener('scroll', keep)
    return () => scrolled.removeEventListener('scroll', keep)
  }, [id, mode, pane])
  return { page, text }
}
