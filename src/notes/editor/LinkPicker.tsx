/*
 * Draws the choice of notes to link, with a search field when it was opened by its button. It
 * keeps no state of its own: query, suggestions, marked entry and error come from the parent,
 * which hears of changes through onQuery and onChoose. Arrow keys, Enter and Escape are not
 * handled here but bubble up to the parent.
 */
import { useEffect, useRef } from 'react'
import { Field } from '@/look/controls/Field'
import type { LinkSuggestion } from '@/notes/editor/linkSuggestions'

interface LinkPickerProps {
  query: string
  /** Opened by its button: with a field of its own. */
  search: boolean
  suggestions: readonly LinkSuggestion[]
  /**
   * An index into `suggestions`; undefined when none of them can be chosen.
   */
  active: number | undefined
  error: string
  onQuery: (query: string) => void
  onChoose: (suggestion: LinkSuggestion) => void
}

/** Which note to link. The keyboard stays in the text. */
export function LinkPicker({ query, search, suggestions, active, error, onQuery, onChoose }: LinkPickerProps) {
  const panel = useRef<HTMLDivElement>(null)
  useEffect(() => {
    // Focusing must not scroll by itself, because the effect below brings the whole panel into
    // view.
    if (search) panel.current?.querySelector('input')?.focus({ preventScroll: true })
  }, [search])
  // At the end of a long text it would open below the fold, and Enter choose something unseen.
  useEffect(() => {
    // Runs whenever the parent passes a new array. With 'nearest' a panel that is already in view
    // does not move.
    panel.current?.scrollIntoView({ block: 'nearest' })
  }, [suggestions])
  return (
    <div ref={panel} className="notes-picker" role="group" aria-label="Связать заметку">
      {search && (
        <Field
          icon="search"
          hideLabel
          label="Найти или создать связанную заметку"
          placeholder="Название заметки"
          autoComplete="off"
          value={query}
          onChange={({ target }) => onQuery(target.value)}
        />
      )}
      {suggestions.length === 0 ? (
        <p>Введите название заметки</p>
      ) : (
        <div role="listbox" aria-label="Варианты связи">
          {suggestions.map((suggestion, index) => {
            // linkSuggestions adds at most one entry without an id, so the key 'new' stays unique.
            // The options are out of the tab order and cancel mouse down, which keeps the focus in
            // the text or the search field while one is clicked.
            const { id, title, folder, ambiguous } = suggestion
            return (
              <button
                key={id ?? 'new'}
                type="button"
                role="option"
                aria-selected={index === active}
                disabled={ambiguous}
                tabIndex={-1}
                onMouseDown={(event) => event.preventDefault()}
                onClick={() => onChoose(suggestion)}
              >
                {id === undefined ? `Создать «${title}» и связать` : title}
                {folder && <small>{folder}</small>}
                {ambiguous && <small>Повторяется название</small>}
              </button>
            )
          })}
        </div>
      )}
      {error && <p role="status">{error}</p>}
    </div>
  )
}
