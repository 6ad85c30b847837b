import { useDeferredValue, useState } from 'react'
import { chatsByName, findChats } from '@/assistant/notes/findChats'
import { findNotes, noteTitleOrDefault, notesNow, useOpenedNotes } from '@/assistant/notes/findNotes'
import { MOST_MATCHES } from '@/assistant/commands/rankByName'
import { stripQuotes } from '@/assistant/commands/spokenForms'
import '@/assistant/assistantForms.css'
import { openChatWithText } from '@/chat/drafts/assistantHandoff'
import { isRoom } from '@/core/session/contact'
import { Button } from '@/look/controls/Button'
import { TextArea } from '@/look/controls/Field'
import { IconButton } from '@/look/controls/IconButton'
import { Row } from '@/look/controls/Row'
import { SearchField } from '@/look/controls/SearchField'
import type { Note } from '@/notes/store/vaultFormat'

const DRAFT_MAX_CHARS = 4000
const QUERY_MAX_CHARS = 150

interface DraftFromNoteTaskProps {
  jid: string
  note: string
  contact: string
  isCurrent: () => boolean
  onClose: () => void
  /** The chat has the draft. */
  onOpen: () => void
}

function draftText(note: Note): string {
  const body = note.body.trim()
  return body ? `${noteTitleOrDefault(note)}\n\n${body}` : noteTitleOrDefault(note)
}

const OUTCOMES = {
  busy: 'Сохраните или завершите текущий черновик в чате, затем попробуйте снова.',
  unhandled: 'Чат недоступен. Выберите другого получателя.',
}

/** Makes a message of a note and leaves it in the chat, unsent. */
export function DraftFromNoteTask({ jid, isCurrent, onClose, onOpen, ...asked }: DraftFromNoteTaskProps) {
  const [note, setNote] = useState<Note>()
  const [chat, setChat] = useState<{ jid: string; name: string }>()
  const [draft, setDraft] = useState('')
  const [message, setMessage] = useState('')
  const [noteQuery, setNoteQuery] = useState(asked.note.slice(0, QUERY_MAX_CHARS))
  const [chatQuery, setChatQuery] = useState(asked.contact.slice(0, QUERY_MAX_CHARS))

  const chooseNote = (id: string) => {
    if (!isCurrent()) return
    const found = notesNow(jid).find((other) => other.id === id)
    if (!found) return setMessage('Заметка больше недоступна. Уточните поиск.')
    setNote(found)
    setDraft(draftText(found).slice(0, DRAFT_MAX_CHARS))
    setMessage('')
  }
  const open = () => {
    if (!isCurrent() || !note || !chat) return
    const current = notesNow(jid).find(({ id }) => id === note.id)
    if (current?.title !== note.title || current.body !== note.body)
      return setMessage('Заметка изменилась. Выберите её заново.')
    const outcome = openChatWithText(chat.jid, jid, draft)
    if (outcome === 'accepted') onOpen()
    else setMessage(OUTCOMES[outcome])
  }
  const edit = (set: (text: string) => void) => (text: string) => {
    set(text)
    setMessage('')
  }

  return (
    <section className="ui-card" aria-label="Черновик из заметки">
      <div className="assistant-form-head">
        <h3>Черновик из заметки</h3>
        <IconButton icon="close" label="Закрыть задачу" onClick={onClose} />
      </div>
      {note ? (
        <Chosen
          what={`Заметка ${noteTitleOrDefault(note)}`}
          change="Сменить заметку"
          onChange={() => {
            setNote(undefined)
            setMessage('')
          }}
        />
      ) : (
        <NoteChoice jid={jid} query={noteQuery} onQuery={edit(setNoteQuery)} onChoose={chooseNote} />
      )}
      {chat ? (
        <Chosen
          what={`Чат ${chat.name}`}
          change="Сменить чат"
          onChange={() => {
            setChat(undefined)
            setMessage('')
          }}
        />
      ) : (
        <ChatChoice
          query={chatQuery}
          onQuery={edit(setChatQuery)}
          onChoose={(contact) => isCurrent() && setChat(contact)}
        />
      )}
      {note && chat && (
        <>
          <TextArea
            label="Текст черновика"
            rows={5}
            maxLength={DRAFT_MAX_CHARS}
            value={draft}
            hint={
              draftText(note).length > DRAFT_MAX_CHARS &&
              `В черновике первые ${DRAFT_MAX_CHARS} символов. Сверьте текст перед отправкой.`
            }
            onChange={(event) => edit(setDraft)(event.target.value)}
          />
          <Button kind="filled" disabled={!draft.trim()} onClick={open}>
            Открыть чат с черновиком
          </Button>
        </>
      )}
      {message && <p role="status">{message}</p>}
    </section>
  )
}

const Chosen = ({ what, change, onChange }: { what: string; change: string; onChange: () => void }) => (
  <div className="assistant-form-row assistant-form-chosen">
    <p>{what}</p>
    <Button small kind="plain" onClick={onChange}>
      {change}
    </Button>
  </div>
)

interface NoteChoiceProps {
  jid: string
  query: string
  onQuery: (query: string) => void
  onChoose: (id: string) => void
}

function NoteChoice({ jid, query, onQuery, onChoose }: NoteChoiceProps) {
  const opened = useOpenedNotes(jid)
  const searched = stripQuotes(useDeferredValue(query))
  const isFresh = opened && searched !== '' && searched === stripQuotes(query)
  return (
    <>
      <SearchField label="Заметка Zozazud" maxLength={QUERY_MAX_CHARS} value={query} onChange={onQuery} />
      {isFresh && <FoundNotes jid={jid} query={searched} onChoose={onChoose} />}
    </>
  )
}

function FoundNotes({ jid, query, onChoose }: Pick<NoteChoiceProps, 'jid' | 'query' | 'onChoose'>) {
  const { hits, error } = findNotes(notesNow(jid), query)
  if (hits.length === 0) return <p role="status">{error ?? 'Заметки не найдены.'}</p>
  return (
    <div role="group" aria-label="Найденные заметки">
      {hits.slice(0, MOST_MATCHES).map((hit) => (
        <Row key={hit.id} title={noteTitleOrDefault(hit)} onClick={() => onChoose(hit.id)} />
      ))}
    </div>
  )
}

interface ChatChoiceProps {
  query: string
  onQuery: (query: string) => void
  onChoose: (contact: { jid: string; name: string }) => void
}

function ChatChoice({ query, onQuery, onChoose }: ChatChoiceProps) {
  const people = chatsByName().filter((chat) => !isRoom(chat))
  const found = findChats(people, query)
  return (
    <>
      <SearchField label="Личный чат" maxLength={QUERY_MAX_CHARS} value={query} onChange={onQuery} />
      {found.length > 0 ? (
        <div role="group" aria-label="Найденные чаты">
          {found.map(({ jid, name }) => (
            <Row key={jid} title={name} detail={jid} onClick={() => onChoose({ jid, name })} />
          ))}
        </div>
      ) : (
        <p role="status">Совпадений нет. Введите имя из списка чатов.</p>
      )}
    </>
  )
}
