import { type SyntheticEvent, useEffect, useEffectEvent, useRef, useState } from 'react'
import { lowerCaseRu } from '@/assistant/commands/foldRussian'
import { NOTE_NOT_SAVED } from '@/assistant/notes/createNote'
import {
  changeNoteDraft,
  type NoteDraft,
  noteDraftStore,
  TRE_NOTE_MAX_BODY,
  TRE_NOTE_MAX_TITLE,
} from '@/assistant/notes/noteDraft'
import '@/assistant/assistantForms.css'
import { canAssistantListen } from '@/assistant/voice/listening'
import { startVoiceSession } from '@/assistant/voice/voiceSession'
import { finishDictation, isVoiceActive, stopDictation, stopVoice, voiceStateStore } from '@/assistant/voice/voiceState'
import { onAnnounced } from '@/core/appBus'
import { Button } from '@/look/controls/Button'
import { Field, TextArea } from '@/look/controls/Field'
import { IconButton } from '@/look/controls/IconButton'
import { showMissingPart } from '@/core/notify/showFailure'

interface NoteDictationFormProps {
  draft: NoteDraft
  isCurrent: () => boolean
  /** Answers what went wrong; empty after a success. */
  onSave: (note: { title: string; body: string }, stillCurrent: () => boolean) => Promise<string>
  onClose: () => void
}

const withoutEnd = (text: string) => text.replace(/[.!?…]+$/u, '')

/** A new note, typed or dictated. */
export function NoteDictationForm({ draft, isCurrent, onSave, onClose }: NoteDictationFormProps) {
  const { id, title, body, handsFree } = draft
  const voice = voiceStateStore()
  const [saving, setSaving] = useState(false)
  const [message, setMessage] = useState('')
  const [filling, setFilling] = useState<'title' | 'body'>(title ? 'body' : 'title')
  const shown = useRef(false)
  const stillCurrent = () => shown.current && isCurrent()
  /** What stands in the form now: dictated texts come between two drawings. */
  const now = () => noteDraftStore.getState().draft ?? draft

  const save = async () => {
    if (saving || !stillCurrent()) return
    const note = now()
    if (!note.title.trim()) return setMessage('Скажите или введите название заметки.')
    if (note.handsFree) stopDictation()
    setSaving(true)
    const error = await onSave({ title: note.title, body: note.body }, stillCurrent).catch((failure: unknown) => {
      showMissingPart(failure)
      return NOTE_NOT_SAVED
    })
    if (!shown.current) return
    setSaving(false)
    setMessage(error)
  }

  /** The field that the next text goes into: it may come before this one is drawn. */
  const place = useRef(filling)
  const fill = (field: typeof filling) => {
    place.current = field
    setFilling(field)
  }

  const takeText = (text: unknown) => {
    if (typeof text !== 'string' || !stillCurrent()) return
    const note = now()
    if (lowerCaseRu(withoutEnd(text)) === 'сохрани заметку' && note.title.trim()) return void save()
    if (place.current === 'title') {
      const named = withoutEnd(text.replace(/^название(?: заметки)?[\s:]+/iu, '')).slice(0, TRE_NOTE_MAX_TITLE)
      if (!named.trim()) return
      changeNoteDraft(id, { title: named })
      return fill('body')
    }
    const added = text.replace(/^текст заметки[\s:]+/iu, '')
    const longer = note.body ? `${note.body} ${added}` : added
    if (longer.length <= TRE_NOTE_MAX_BODY) return changeNoteDraft(id, { body: longer })
    stopVoice()
    setMessage('Достигнут предел текста заметки.')
  }
  const takeDictated = useEffectEvent(takeText)

  const dictate = (field: typeof filling) => {
    if (!canAssistantListen()) return setMessage('Диктовка доступна вне звонка, каюты и показа экрана.')
    if (isVoiceActive(voiceStateStore.getState())) stopVoice()
    changeNoteDraft(id, { handsFree: true })
    fill(field)
    setMessage('')
    startVoiceSession('dictation', {
      canListen: () => canAssistantListen() && stillCurrent(),
      onWake() {},
      onCommand: takeText,
      transcript: 'literal',
      continuous: true,
    })
  }

  const [openedHandsFree] = useState(handsFree)
  useEffect(
    () => (openedHandsFree ? onAnnounced('tremzor-tre-note-dictated', (text) => takeDictated(text)) : undefined),
    [openedHandsFree],
  )
  useEffect(() => {
    shown.current = true
    return () => {
      shown.current = false
      const { draft: left } = noteDraftStore.getState()
      // A dictation that goes on in the next form is that one's.
      const isOurs = left?.id === id ? left.handsFree : openedHandsFree && !left?.handsFree
      // Development takes each form down once and brings it back at once.
      setTimeout(() => !shown.current && isOurs && stopDictation())
    }
  }, [openedHandsFree, id])

  const dictating = handsFree && isVoiceActive(voice)
  const change = (fields: Partial<NoteDraft>) => {
    changeNoteDraft(id, fields)
    setMessage('')
  }
  const submit = (event: SyntheticEvent) => {
    event.preventDefault()
    void save()
  }
  return (
    <form className="ui-card" aria-label="Новая заметка в Dodizoе" onSubmit={submit}>
      <div className="assistant-form-head">
        <h3>Новая заметка</h3>
        <IconButton icon="close" label="Закрыть черновик" onClick={onClose} />
      </div>
      <Field
        label="Название"
        autoFocus={!title && !handsFree}
        autoComplete="off"
        maxLength={TRE_NOTE_MAX_TITLE}
        value={title}
        onChange={(event) => change({ title: event.target.value })}
      />
      <TextArea
        label="Текст заметки"
        rows={5}
        maxLength={TRE_NOTE_MAX_BODY}
        value={body}
        onChange={(event) => change({ body: event.target.value })}
      />
      <div role="group" aria-label="Диктовка заметки" className="assistant-form-row">
        {dictating ? (
          <Button small icon="mic-off" onClick={finishDictation}>
            Закончить диктовку
          </Button>
        ) : (
          <>
            <Button small icon="mic" disabled={saving} onClick={() => dictate('title')}>
              Диктовать заметку
            </Button>
            {title.trim() && (
              <Button small disabled={saving} onClick={() => dictate('body')}>
                Диктовать текст
              </Button>
            )}
          </>
        )}
      </div>
      {handsFree && <DictationStatus filling={filling} />}
      {message && (
        <p role="alert" className="assistant-form-error">
          {message}
        </p>
      )}
      <Button kind="filled" type="submit" disabled={saving || dictating || !title.trim()}>
        {saving ? 'Сохраняем…' : 'Сохранить заметку'}
      </Button>
    </form>
  )
}

function DictationStatus({ filling }: { filling: 'title' | 'body' }) {
  const { phase, note } = voiceStateStore()
  const texts: Partial<Record<typeof phase, string>> = {
    command: filling === 'title' ? 'Назовите заметку.' : 'Диктуйте текст. Для сохранения скажите «Сохрани заметку».',
    decoding: 'Распознаю речь…',
    microphone: 'Подключаем микрофон…',
  }
  const text = texts[phase] ?? note
  return text && <p role="status">{text}</p>
}
