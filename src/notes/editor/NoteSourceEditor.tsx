/*
 * Edits a note's Markdown in a text area and offers notes to link, either while `[[` is typed or
 * through the button. The picker state holds a range together with the text it belongs to, counted
 * in body positions; the text area counts a Windows line end as one character, so positions are
 * converted on the way in and out. Choosing an entry asks onLink for the new text, types the
 * changed piece into the field and closes the picker. A layout effect then places the caret.
 */
import { type KeyboardEvent, type RefObject, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { Button } from '@/look/controls/Button'
import { lineBottomAt } from '@/notes/editor/caretPlace'
import { findLinkQueryAtCaret, type TextRange } from '@/notes/editor/linkAtCaret'
import { LinkPicker } from '@/notes/editor/LinkPicker'
import { type LinkSuggestion, linkSuggestions } from '@/notes/editor/linkSuggestions'
import { shownText, toBodyPosition, toShownPosition } from '@/notes/editor/textAreaPositions'
import type { Note } from '@/notes/store/vaultFormat'
import { isLinkableTitle } from '@/notes/text/renameNote'
import { linkKey } from '@/notes/text/wikiLinks'

export interface LinkRequest {
  /** The text that the range is of. */
  sourceBody: string
  range: TextRange
  /** A note that exists, or the title of one to create. */
  target: { id: string } | { title: string }
}

interface SourceEditorProps {
  /** Of the note that is edited. */
  id: string
  body: string
  notes: readonly Note[]
  /** Only for reading. */
  blocked: boolean
  /** Keeps its state while the note is read. */
  hidden: boolean
  inputRef: RefObject<HTMLTextAreaElement | null>
  onChange: (body: string) => void
  onLink: (request: LinkRequest) => LinkAnswer
}

/** The text with the link in it, and the place behind that. */
export type LinkAnswer = { body: string; caret: number } | { error: string }

/**
 * `range` is valid only in `sourceBody`, so the two are set together and travel together to
 * onLink.
 */
interface PickerState {
  kind: 'button' | 'typing'
  query: string
  /** What the link replaces. */
  range: TextRange
  sourceBody: string
}

const saysTheSame = (typed: string, title: string) => linkKey(typed) === linkKey(title)

/** Where the link goes: beside words that were selected and say something else. */
function rangeFor({ kind, range, sourceBody }: PickerState, { title }: LinkSuggestion): TextRange {
  const selected = sourceBody.slice(range.start, range.end)
  // In "see old plan today" with "old plan" selected (4 to 12), choosing "Roadmap" gives the empty
  // range 12 to 12, so the words stay and the link follows them. Choosing "Old plan" replaces them
  // if both have the same link key. An unfinished `[[` link is replaced too.
  const stays = kind === 'button' && selected.trim() && !selected.startsWith('[[') && !saysTheSame(selected, title)
  return stays ? { start: range.end, end: range.end } : range
}

/** Changes the field as the keyboard would: a text that the program sets ends what Ctrl+Z can take back. */
function typeInto(area: HTMLTextAreaElement, range: TextRange, text: string): void {
  // The command works on the focused element and its selection, so both have to be set before it
  // runs.
  area.focus({ preventScroll: true })
  area.setSelectionRange(range.start, range.end)
  document.execCommand('insertText', false, text)
}

/** The note's Markdown, with a choice of notes to link wherever `[[` is typed. */
export function NoteSourceEditor(props: SourceEditorProps) {
  const { id, body, notes, blocked, hidden, inputRef, onChange, onLink } = props
  const [picker, setPicker] = useState<PickerState>()
  const [active, setActive] = useState(0)
  const [error, setError] = useState('')
  /** Where the caret goes once the changed text stands in the field. */
  const caret = useRef<number>(undefined)
  const box = useRef<HTMLDivElement>(null)
  // A blocked editor hides the picker without discarding its state.
  const open = picker && !blocked ? picker : undefined

  const query = open?.query
  // Depends on the query and not on the whole picker, so the list keeps its identity when only the
  // range changes, and LinkPicker does not scroll again.
  const suggestions = useMemo(() => (query === undefined ? [] : linkSuggestions(notes, id, query)), [notes, id, query])
  // Indexes of the entries that can be chosen; the arrow keys move through these and skip
  // ambiguous ones.
  const enabled = suggestions.flatMap(({ ambiguous }, index) => (ambiguous ? [] : [index]))
  // Falls back to the first entry that can be chosen when `active` points at an ambiguous one or
  // past the end; undefined when there is none.
  const chosen = enabled.includes(active) ? active : enabled[0]

  // Each opening, closing or new query starts again at the first entry and without an error.
  const show = (next: PickerState | undefined) => {
    setPicker(next)
    setActive(0)
    setError('')
  }

  // Has no dependency list, so it runs after each render, but acts only when a caret position is
  // waiting. Clearing that first keeps later renders from pulling the caret back.
  useLayoutEffect(() => {
    const at = caret.current
    if (at === undefined) return
    caret.current = undefined
    const shown = toShownPosition(body, at)
    inputRef.current?.focus({ preventScroll: true })
    inputRef.current?.setSelectionRange(shown, shown)
  })

  // The picker stands below the line that the link is in.
  const at = open && toShownPosition(open.sourceBody, open.range.start)
  useLayoutEffect(() => {
    const area = inputRef.current
    // Compared with undefined because a link at the very start of the text has position 0.
    const top = area && at !== undefined ? area.offsetTop + lineBottomAt(area, at) : 0
    box.current?.style.setProperty('--notes-picker-top', `${top}px`)
  }, [at, inputRef])

  const close = () => {
    // The button's picker took the focus into its search field, so closing sends the caret back
    // behind the old selection. While typing, the focus never left the text.
    if (picker?.kind === 'button') caret.current = picker.range.end
    show(undefined)
  }

  const openByButton = () => {
    const input = inputRef.current
    if (blocked || !input) return
    // In "a\r\nb" the field puts "b" at 2 and the body at 3; slicing the body with the field's
    // number would be off by one for each such line end before it.
    const start = toBodyPosition(body, input.selectionStart)
    const end = toBodyPosition(body, input.selectionEnd)
    // With only a caret, a link already begun there is taken up, range and query. With a
    // selection, the selected words become the query if they can be a title.
    const typed = start === end ? findLinkQueryAtCaret(body, start) : undefined
    const selected = body.slice(start, end)
    const wanted = typed?.query ?? (isLinkableTitle(selected) ? selected : '')
    show({ kind: 'button', query: wanted, range: typed ?? { start, end }, sourceBody: body })
  }

  const change = (text: string, selection: TextRange) => {
    onChange(text)
    const typed = selection.start === selection.end ? findLinkQueryAtCaret(text, selection.end) : undefined
    // Uses `text` and not `body`, which still holds the text from before this keystroke.
    if (typed) show({ kind: 'typing', query: typed.query, range: typed, sourceBody: text })
    else if (picker?.kind === 'typing') show(undefined)
    else setError('')
  }

  const choose = (suggestion: LinkSuggestion | undefined) => {
    if (!open || !suggestion || suggestion.ambiguous) return
    const target = suggestion.id === undefined ? { title: suggestion.title } : { id: suggestion.id }
    const { sourceBody } = open
    const range = rangeFor(open, suggestion)
    const answer = onLink({ sourceBody, range, target })
    // On an error the picker stays open and shows it, and the text is left as it was.
    if ('error' in answer) return setError(answer.error)
    const shown = { start: toShownPosition(sourceBody, range.start), end: toShownPosition(sourceBody, range.end) }
    // Types only the new piece, from the start of the range to the end of the link. For "see old
    // plan today" with the range 12 to 12 and an answer with the caret at 24, that is "
    // [[Roadmap]]", twelve characters with the space.
    if (inputRef.current) typeInto(inputRef.current, shown, answer.body.slice(range.start, answer.caret))
    caret.current = answer.caret
    show(undefined)
  }

  const onKeyDown = (event: KeyboardEvent) => {
    // During composition, Enter and the arrows belong to the input method; with a modifier held
    // they are shortcuts.
    if (!open || event.nativeEvent.isComposing || event.ctrlKey || event.metaKey || event.altKey) return
    // Undefined for any other key. Adding the length before the remainder makes the step wrap both
    // ways: with `enabled` [0, 2, 3], Down from 3 gives (2 + 1 + 3) % 3 = 0, entry 0, and Up from
    // 0 gives (0 - 1 + 3) % 3 = 2, entry 3.
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    const isTyping = (event.target as Element).matches('textarea, input')
    if (event.key === 'Escape') close()
    else if (!isTyping) return // a button does what it says
    else if (step && enabled.length > 0)
      setActive(enabled[(enabled.indexOf(chosen!) + step + enabled.length) % enabled.length]!)
    else if (event.key === 'Enter' && !event.shiftKey && chosen !== undefined) choose(suggestions[chosen])
    else return
    // Reached only by keys the picker used: Enter then breaks no line, the arrows don't move the
    // caret, and handlers further out don't hear of it.
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <div
      ref={box}
      className="notes-source"
      hidden={hidden}
      onKeyDown={onKeyDown}
      onBlur={({ relatedTarget }) => {
        // `relatedTarget` is null when the window loses focus, and the picker then stays open.
        if (picker && relatedTarget && !box.current?.contains(relatedTarget)) show(undefined)
      }}
    >
      <div className="notes-source-bar">
        <Button
          kind="plain"
          icon="link"
          small
          disabled={blocked}
          aria-expanded={Boolean(open)}
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => (open?.kind === 'button' ? close() : openByButton())}
        >
          Связать
        </Button>
      </div>
      {open && (
        <LinkPicker
          query={open.query}
          search={open.kind === 'button'}
          suggestions={suggestions}
          active={chosen}
          error={error}
          onQuery={(next) => show({ ...open, query: next })}
          onChoose={choose}
        />
      )}
      <textarea
        ref={inputRef}
        aria-label="Текст заметки"
        placeholder="Текст заметки"
        value={shownText(body)}
        readOnly={blocked}
        onChange={({ target }) => change(target.value, { start: target.selectionStart, end: target.selectionEnd })}
        onClick={() => picker?.kind === 'typing' && show(undefined)}
      />
    </div>
  )
}
