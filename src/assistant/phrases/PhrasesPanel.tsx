import { useState } from 'react'
import type { AssistantAction } from '@/assistant/commands/assistantIntent'
import { PhraseForm, type PhraseDraft } from '@/assistant/phrases/PhraseForm'
import { phrasesOfAccount, removePhrase, type SavedPhrase } from '@/assistant/phrases/savedPhrases'
import { Disclosure } from '@/look/controls/Disclosure'
import { IconButton } from '@/look/controls/IconButton'
import { Row } from '@/look/controls/Row'

interface PhrasesPanelProps {
  jid: string
  /** An action that the user teaches. */
  draft: { action: AssistantAction; label: string } | null
  isCurrent: () => boolean
  /** What the action is called now; null when it can't run. */
  labelFor: (action: AssistantAction) => string | null
  /** The form closed, or an edit began. */
  onDone: () => void
  /** With the list, not only the form. */
  manage?: boolean
}

export function PhrasesPanel({ jid, draft, isCurrent, labelFor, onDone, manage = true }: PhrasesPanelProps) {
  const [phrases, setPhrases] = useState(() => phrasesOfAccount(jid))
  const [editedId, setEditedId] = useState<string>()
  const [status, setStatus] = useState('')
  const nameOf = (action: AssistantAction) => labelFor(action) ?? 'Действие сейчас недоступно'
  const edited = phrases.find(({ id }) => id === editedId)
  const form: PhraseDraft | null = draft ?? (edited ? { ...edited, label: nameOf(edited.action) } : null)

  const readAgain = () => setPhrases(phrasesOfAccount(jid))
  const close = () => {
    setEditedId(undefined)
    onDone()
  }
  const remove = ({ id, phrase }: SavedPhrase) => {
    if (!isCurrent()) return
    const removed = removePhrase(jid, id)
    readAgain()
    if (id === editedId) setEditedId(undefined)
    setStatus(removed ? `Удалено «${phrase}»` : 'Не удалось удалить команду.')
  }

  if (!manage && !form && !status) return null
  return (
    <div className="assistant-records">
      {form && (
        <PhraseForm
          key={form.id ?? JSON.stringify(form.action)}
          draft={form}
          jid={jid}
          isCurrent={isCurrent}
          onSaved={(phrase) => {
            readAgain()
            setStatus(`Сохранено «${phrase}»`)
            close()
          }}
          onCancel={close}
        />
      )}
      {manage && (
        <Disclosure title="Мои фразы" onToggle={(open) => open && isCurrent() && readAgain()}>
          {phrases.length === 0 && <p>Выберите «Запомнить фразу» рядом с результатом команды.</p>}
          {phrases.map((saved) => (
            <Row key={saved.id} title={saved.phrase} detail={nameOf(saved.action)}>
              <IconButton
                icon="edit"
                label={`Изменить фразу ${saved.phrase}`}
                onClick={() => {
                  onDone()
                  setEditedId(saved.id)
                  setStatus('')
                }}
              />
              <IconButton icon="trash" label={`Удалить фразу ${saved.phrase}`} onClick={() => remove(saved)} />
            </Row>
          ))}
        </Disclosure>
      )}
      {status && <p role="status">{status}</p>}
    </div>
  )
}
