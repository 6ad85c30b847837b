import type { AssistantAction } from '@/assistant/commands/assistantIntent'
import { matchWakePhrase } from '@/assistant/commands/input'
import { parseAssistantCommand } from '@/assistant/commands/parseCommand'
import { classifyTroubleTopic } from '@/assistant/help/troubleTopics'
import { OneTextForm } from '@/assistant/OneTextForm'
import { PHRASE_MAX_CHARS, savePhrase, type SavedPhraseResult } from '@/assistant/phrases/savedPhrases'

/** An action that gets a phrase, or with an id a phrase that changes. */
export interface PhraseDraft {
  id?: string
  phrase?: string
  action: AssistantAction
  /** What the action is called. */
  label: string
}

interface PhraseFormProps {
  draft: PhraseDraft
  jid: string
  isCurrent: () => boolean
  onSaved: (phrase: string) => void
  onCancel: () => void
}

const FAILURES: Record<Extract<SavedPhraseResult, { ok: false }>['reason'], string> = {
  invalid: 'Введите короткую фразу.',
  duplicate: 'Такая фраза уже сохранена.',
  limit: 'Список полон. Удалите ненужную команду.',
  missing: 'Команда уже удалена.',
  unavailable: 'Не удалось записать команду на этом устройстве.',
}

export function PhraseForm({ draft, jid, isCurrent, onSaved, onCancel }: PhraseFormProps) {
  const save = (text: string) => {
    if (!isCurrent()) return undefined
    if (matchWakePhrase(text)) return 'Сохраните саму команду. «Хэй ТРЕ» можно сказать перед ней.'
    if (parseAssistantCommand(text) || classifyTroubleTopic(text))
      return 'ТРЕ уже знает эту команду. Выберите другую фразу.'
    const result = savePhrase(jid, text, draft.action, draft.id)
    if (!result.ok) return FAILURES[result.reason]
    onSaved(result.phrase.phrase)
    return undefined
  }
  return (
    <OneTextForm
      title={draft.id ? 'Изменить фразу' : 'Запомнить фразу'}
      detail={draft.label}
      label="Ваша фраза"
      placeholder="Например, Работаем"
      maxLength={PHRASE_MAX_CHARS}
      initialText={draft.phrase ?? ''}
      save={save}
      onCancel={onCancel}
    />
  )
}
