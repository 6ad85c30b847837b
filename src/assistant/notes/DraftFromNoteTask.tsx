/*
 * Leads the user through choosing a note and a personal chat, then hands the edited text to that
 * chat as a draft. The choices, the searches and the text live in `messageDraftStore`, outside the
 * component; only the status message is local. The text is made when a note is chosen and is the
 * user's to edit from then on. Before the handover the note is compared with its present state, so
 * a draft isn't opened from a note that has changed meanwhile.
 */
import { useDeferredValue, useState } from 'react'
import { chatsByName, findChats } from '@/assistant/notes/findChats'
import { findNotes, noteTitleOrDefault, notesNow, useOpenedNotes } from '@/assistant/notes/findNotes'
import { type MessageDraft, messageDraftStore, QUERY_MAX_CHARS } from '@/assistant/notes/messageDraft'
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

/**
 * Bounds both the text cut from a note and what can be typed into the field.
 */
const DRAFT_MAX_CHARS = 4000

interface DraftFromNoteTaskProps {
  jid: string
  /**
   * Asked before a note or chat is taken and before the handover, so a task that is no longer
   * current changes nothing.
   */
  isCurrent: () => boolean
  onClose: () => void
  /** The chat has the draft. */
  onOpen: () => void
}

/**
 * The title, an empty line and the trimmed body: title «План» with body « купить хлеб » gives
 * «План», an empty line, «купить хлеб». A blank body leaves the title alone, without trailing line
 * breaks.
 */
function draftText(note: Note): string {
  const body = note.body.trim()
  return body ? `${noteTitleOrDefault(note)}\n\n${body}` : noteTitleOrDefault(note)
}

/**
 * Keyed by the results of `openChatWithText` other than 'accepted', so a new result there needs a
 * text here.
 */
const OUTCOMES = {
  busy: 'Сохраните или завершите текущий черновик в чате, затем попробуйте снова.',
  unhandled: 'Чат недоступен. Выберите другого получателя.',
}

/** Makes a message of a note and leaves it in the chat, unsent. */
export function DraftFromNoteTask({ jid, isCurrent, onClose, onOpen }: DraftFromNoteTaskProps) {
  const { note, chat, text, noteQuery, chatQuery } = messageDraftStore()
  const [message, setMessage] = useState('')
  // Every change clears the status, which spoke of the state before it.
  const edit = (change: Partial<MessageDraft>) => {
    messageDraftStore.setState(change)
    setMessage('')
  }

  const chooseNote = (id: string) => {
    if (!isCurrent()) return
    // Looked up again by id, because the note may have been removed since the list was drawn.
    const found = notesNow(jid).find((other) => other.id === id)
    if (!found) return setMessage('Заметка больше недоступна. Уточните поиск.')
    // Choosing a note replaces the text, edits included; changing the chat keeps it. A draft of
    // 4,500 characters is cut to 4,000 here, and the hint below the field says so.
    edit({ note: found, text: draftText(found).slice(0, DRAFT_MAX_CHARS) })
  }
  // Nothing is sent: the chat either takes the text as a draft or refuses, and on refusal the task
  // stays open with the reason.
  const open = () => {
    if (!isCurrent() || !note || !chat) return
    const current = notesNow(jid).find(({ id }) => id === note.id)
    // Covers a removed note too: `current` is then undefined, and its missing title differs from
    // the chosen one. The comparison is with the note as chosen, not with the edited text, so the
    // user's own edits don't count as a change.
    if (current?.title !== note.title || current.body !== note.body)
      return setMessage('Заметка изменилась. Выберите её заново.')
    const outcome = openChatWithText(chat.jid, jid, text)
    if (outcome === 'accepted') onOpen()
    else setMessage(OUTCOMES[outcome])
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
          onChange={() => edit({ note: undefined })}
        />
      ) : (
        <NoteChoice jid={jid} query={noteQuery} onQuery={(query) => edit({ noteQuery: query })} onChoose={chooseNote} />
      )}
      {chat ? (
        <Chosen what={`Чат ${chat.name}`} change="Сменить чат" onChange={() => edit({ chat: undefined })} />
      ) : (
        <ChatChoice
          query={chatQuery}
          onQuery={(query) => edit({ chatQuery: query })}
          onChoose={(chosen) => isCurrent() && edit({ chat: chosen })}
        />
      )}
      {note && chat && (
        <>
          <TextArea
            label="Текст черновика"
            rows={5}
            maxLength={DRAFT_MAX_CHARS}
            value={text}
            hint={
              draftText(note).length > DRAFT_MAX_CHARS &&
              `В черновике первые ${DRAFT_MAX_CHARS} символов. Сверьте текст перед отправкой.`
            }
            onChange={(event) => edit({ text: event.target.value })}
          />
          <Button kind="filled" disabled={!text.trim()} onClick={open}>
            Открыть чат с черновиком
          </Button>
        </>
      )}
      {message && <p role="status">{message}</p>}
    </section>
  )
}

/**
 * A choice already made, with a button to undo it. Undoing clears the choice in the store, which
 * brings the search back.
 */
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

/**
 * Searches with the deferred query, so that typing stays smooth while many notes are looked
 * through.
 */
function NoteChoice({ jid, query, onQuery, onChoose }: NoteChoiceProps) {
  const opened = useOpenedNotes(jid)
  const searched = stripQuotes(useDeferredValue(query))
  // Results show only once the deferred query has caught up. While the field already says «хлеб»
  // and the search still has «хле», the list is hidden, so the user can't pick a note found for
  // the older text. A blank query shows no list either.
  const isFresh = opened && searched !== '' && searched === stripQuotes(query)
  return (
    <>
      <SearchField label="Заметка Zozazud" maxLength={QUERY_MAX_CHARS} value={query} onChange={onQuery} />
      {isFresh && <FoundNotes jid={jid} query={searched} onChoose={onChoose} />}
    </>
  )
}

/**
 * Mounted only for a fresh query, and reads the notes at each render.
 */
function FoundNotes({ jid, query, onChoose }: Pick<NoteChoiceProps, 'jid' | 'query' | 'onChoose'>) {
  const { hits, error } = findNotes(notesNow(jid), query)
  // An error from the search takes the place of the usual text for no matches.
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
  /**
   * Takes just the address and the name, which is all that the draft keeps of a chat.
   */
  onChoose: (contact: { jid: string; name: string }) => void
}

/**
 * Unlike the note search, this one also runs for an empty query and isn't deferred. Each row shows
 * the jid beside the name, which tells namesakes apart.
 */
function ChatChoice({ query, onQuery, onChoose }: ChatChoiceProps) {
  // Rooms are dropped before the search, so a draft can go to a personal chat only.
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
