import { type CSSProperties, type ReactNode, useMemo, useRef, useState } from 'react'
import { walkList } from '@/cabinui/dialogs/listKeys'
import { isMobileShell } from '@/core/platform/detect'
import { filterContactsByQuery, type NamedContact } from '@/core/session/filterContacts'
import { Chip } from '@/look/controls/Chip'
import { SearchField } from '@/look/controls/SearchField'
import { Dialog } from '@/look/dialogs/Dialog'
import './dialogs.css'

const order = new Intl.Collator('ru', { sensitivity: 'base', numeric: true })
const byName = (a: NamedContact, b: NamedContact) => order.compare(a.name, b.name) || order.compare(a.jid, b.jid)

interface CabinContactsDialogProps<P extends NamedContact> {
  title: string
  description?: string
  people: readonly P[]
  /** With it the list can be narrowed to them. */
  checked?: ReadonlySet<string>
  listLabel: string
  /** In place of the usual words for an empty list. */
  emptyText?: string
  /** Draws the row of one person. */
  row: (person: P) => ReactNode
  /** Below the list. */
  note?: string
  /** Buttons. */
  actions?: ReactNode
  onClose: () => void
}

/** People to choose from, or to look at. */
export function CabinContactsDialog<P extends NamedContact>(props: CabinContactsDialogProps<P>) {
  const { title, description, people, checked, listLabel, emptyText, row, note, actions, onClose } = props
  const [query, setQuery] = useState('')
  const [onlyChecked, setOnlyChecked] = useState(false)
  const list = useRef<HTMLDivElement>(null)
  const sorted = useMemo(() => people.toSorted(byName), [people])
  const shown = filterContactsByQuery(sorted, query, onlyChecked ? checked : undefined)

  const narrow = (change: () => void) => {
    change()
    list.current?.scrollTo({ top: 0 })
  }
  const nobody = () => {
    if (emptyText) return emptyText
    if (query.trim()) return 'Контакты не найдены'
    return onlyChecked ? 'Контакты ещё не выбраны' : 'Нет доступных контактов'
  }
  return (
    <Dialog
      low
      title="Контакты"
      closeLabel="Закрыть контакты"
      focusClose={isMobileShell()}
      onClose={onClose}
      actions={actions}
    >
      <div className="cabin-people">
        <div>
          <p>{title}</p>
          {description && <p className="ui-hint">{description}</p>}
        </div>
        <SearchField
          label="Поиск контактов"
          placeholder="Имя или ник"
          autoComplete="off"
          value={query}
          onChange={(text) => narrow(() => setQuery(text))}
          onKeyDown={(event) => {
            if (event.key === 'Enter' && !event.nativeEvent.isComposing) event.preventDefault()
            if (event.key === 'ArrowDown' && list.current) walkList(event, list.current)
          }}
        />
        <div className="cabin-people-filter">
          {checked && (
            <>
              <Chip selected={!onlyChecked} onClick={() => narrow(() => setOnlyChecked(false))}>
                Все
              </Chip>
              <Chip selected={onlyChecked} onClick={() => narrow(() => setOnlyChecked(true))}>
                Выбранные · {people.filter(({ jid }) => checked.has(jid)).length}
              </Chip>
            </>
          )}
          <output aria-label="Контактов в списке">{shown.length}</output>
        </div>
        <div
          ref={list}
          className="cabin-people-list"
          role="group"
          aria-label={listLabel}
          tabIndex={-1}
          style={{ '--people': people.length } as CSSProperties}
          onKeyDown={(event) => walkList(event, event.currentTarget)}
        >
          {shown.map((person) => (
            <div key={person.jid}>{row(person)}</div>
          ))}
          {shown.length === 0 && <p role="status">{nobody()}</p>}
        </div>
        {note && <p className="ui-hint">{note}</p>}
      </div>
    </Dialog>
  )
}
