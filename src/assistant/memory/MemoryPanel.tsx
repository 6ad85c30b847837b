/*
 * Shows the remembered records of one account and lets the user add, change and remove them. The
 * parent can ask for two things through props: a form with a suggested text, or the opened list;
 * `onDone` tells it that the request was taken up. Storage is the source of truth, and `items` is
 * a copy read again after each change made here. Handlers check `isCurrent` before they touch
 * records, so a panel that has gone stale does nothing.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import {
  MEMORY_MAX_CHARS,
  memoryErrorTexts,
  type MemoryItem,
  readMemoryItems,
  removeMemoryItem,
  saveMemory,
} from '@/assistant/memory/memoryRecords'
import { OneTextForm } from '@/assistant/OneTextForm'
import { Button } from '@/look/controls/Button'
import { Disclosure } from '@/look/controls/Disclosure'
import { IconButton } from '@/look/controls/IconButton'

interface MemoryPanelProps {
  jid: string
  /** A text to remember, perhaps empty; null without one. */
  suggestedText: string | null
  /**
   * Asks for the list to be opened, focused and scrolled to.
   */
  showList: boolean
  isCurrent: () => boolean
  /** The request was taken up. */
  onDone: () => void
}

/** The form that the user opened: for this record, or for a new one. */
type OpenForm = { previous?: MemoryItem }

export function MemoryPanel({ jid, suggestedText, showList, isCurrent, onDone }: MemoryPanelProps) {
  const panel = useRef<HTMLDivElement>(null)
  // Null when the memory can't be read; the panel then says so and offers no buttons for records.
  const [items, setItems] = useState(() => readMemoryItems(jid))
  const [opened, setOpened] = useState<OpenForm>()
  const [status, setStatus] = useState('')
  // The request seen last. Comparing it during render resets the state before the children are
  // drawn, so an old form or status doesn't flash up beside a new request.
  const [request, setRequest] = useState({ suggestedText, showList })
  if (request.suggestedText !== suggestedText || request.showList !== showList) {
    setRequest({ suggestedText, showList })
    // A request that is merely withdrawn, as may follow `onDone`, leaves the opened form and the
    // status in place.
    if (suggestedText !== null || showList) {
      setOpened(undefined)
      setStatus('')
    }
    if (showList) setItems(readMemoryItems(jid))
  }

  const readAgain = () => {
    if (isCurrent()) setItems(readMemoryItems(jid))
  }
  const close = () => {
    setOpened(undefined)
    onDone()
  }
  // `onDone` has to be called, since a suggested text takes precedence over `opened` and would
  // hide the form chosen here.
  const open = (form: OpenForm) => {
    if (!isCurrent()) return
    onDone()
    setStatus('')
    setOpened(form)
  }
  const remove = (item: MemoryItem) => {
    if (!isCurrent()) return
    const removed = removeMemoryItem(jid, item)
    // Read again after a failure too: the record may have changed in another window, and the
    // message says that the list was refreshed.
    readAgain()
    // The form would otherwise go on editing a record that is gone.
    if (opened?.previous?.id === item.id) setOpened(undefined)
    setStatus(removed ? 'Запись удалена.' : 'Не удалось удалить запись. Список обновлён.')
  }

  // An effect event sees the latest `isCurrent` and `onDone` without making the effect run again
  // when they change.
  const openList = useEffectEvent(() => {
    const list = panel.current?.querySelector('details')
    if (!list || !isCurrent()) return
    list.open = true
    // The focus doesn't scroll, because the next line brings the whole list into view.
    list.querySelector('summary')?.focus({ preventScroll: true })
    list.scrollIntoView()
    onDone()
  })
  useEffect(() => {
    if (showList) openList()
  }, [showList])

  // An empty suggestion still opens a form for a new record; only null falls back to the user's
  // own choice.
  const form: OpenForm | undefined = suggestedText === null ? opened : {}
  // Returns the text of an error for the form to show, or undefined. `previous` goes along so that
  // a record changed elsewhere is refused, not overwritten.
  const save = (text: string) => {
    if (!isCurrent()) return undefined
    const result = saveMemory(jid, text, form?.previous)
    if (!result.ok) return memoryErrorTexts[result.reason]
    readAgain()
    setStatus('Запись сохранена.')
    close()
    return undefined
  }
  return (
    <div ref={panel} className="assistant-records">
      {form && (
        <OneTextForm
          key={suggestedText ?? form.previous?.id}
          title={form.previous ? 'Изменить запись' : 'Сохранить в память ТРЕ'}
          label="Что запомнить"
          maxLength={MEMORY_MAX_CHARS}
          initialText={suggestedText ?? form.previous?.text ?? ''}
          save={save}
          onCancel={close}
        />
      )}
      <Disclosure title="Память ТРЕ" onToggle={(shown) => shown && readAgain()}>
        {items ? (
          <>
            <p className="assistant-form-detail">Записи хранятся на этом устройстве для вашего аккаунта.</p>
            {items.map((item) => (
              <div key={item.id} className="assistant-memory-item">
                <p>{item.text}</p>
                <IconButton icon="edit" label="Изменить" onClick={() => open({ previous: item })} />
                <IconButton icon="trash" label="Удалить" onClick={() => remove(item)} />
              </div>
            ))}
            <Button small icon="plus" onClick={() => open({})}>
              Добавить запись
            </Button>
          </>
        ) : (
          <p>Память на этом устройстве недоступна.</p>
        )}
      </Disclosure>
      {status && <p role="status">{status}</p>}
    </div>
  )
}
