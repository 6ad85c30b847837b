import { assistantAccount, isAssistantAccountActive } from '@/assistant/account'
import type { AssistantIntent, PlainIntentKind } from '@/assistant/commands/assistantIntent'
import { commandText } from '@/assistant/commands/input'
import { parseAssistantCommand } from '@/assistant/commands/parseCommand'
import { answerHelpQuestion } from '@/assistant/help/answerHelp'
import { diagnoseTrouble } from '@/assistant/help/gatherTrouble'
import { classifyTroubleTopic, type TroubleTopic } from '@/assistant/help/troubleTopics'
import { chatsByName, chatsMeant } from '@/assistant/notes/findChats'
import { openNotes } from '@/assistant/notes/findNotes'
import { beginMessageDraft } from '@/assistant/notes/messageDraft'
import { dropEmptyNoteDraft, hasNoteText, openNoteDraft } from '@/assistant/notes/noteDraft'
import { accountPlaceRefusal, actionButton, actionLabel, openTarget } from '@/assistant/panel/actions'
import {
  beginTurn,
  clarify,
  conversation,
  fillQuestion,
  showAnswer,
  showFinalAnswer,
  showForms,
  turnId,
} from '@/assistant/panel/conversation'
import { answerFocusCommand } from '@/assistant/panel/focusAnswers'
import { answerSearch } from '@/assistant/panel/searches'
import { handleTimerCommand } from '@/assistant/panel/timerAnswers'
import { findPhrase, type SavedPhrase } from '@/assistant/phrases/savedPhrases'
import { playAssistantChirp } from '@/assistant/robot/playChirp'
import { focusTimerStore } from '@/assistant/timers/focusTimer'
import { timersStore } from '@/assistant/timers/namedTimers'
import { voiceStateStore } from '@/assistant/voice/voiceState'
import type { ConnectionState } from '@/core/session/sessionState'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { relayConfigured } from '@/passport/binding/relayAddress'

const connectionStateTexts: Record<ConnectionState, string> = {
  online: 'Есть связь с сервером сообщений.',
  connecting: 'Подключаемся к серверу сообщений.',
  reconnecting: 'Восстанавливаем связь с сервером сообщений.',
  error: 'Подключение к серверу сообщений завершилось ошибкой.',
  offline: 'Сейчас нет связи с сервером сообщений.',
  idle: 'Подключение к серверу сообщений ещё не началось.',
}

export const guideText =
  'Могу подсказать, как работает Tremzor, найти чат или заметку и поставить таймер. Напишите, что вам нужно.'

/** Each answer that may have one gets the next joke. */
let jokes = 0

function answerHelp(question: string): void {
  const settings = useSettings.getState()
  const answer = answerHelpQuestion(question, jokes++, relayConfigured(settings.passportRelayUrl))
  if (!answer) return
  showFinalAnswer(answer, answer.aside ? 'laugh' : 'result')
  void playAssistantChirp(settings.tre, 'reply')
}

async function answerTrouble(topic: TroubleTopic, question: string): Promise<void> {
  const account = assistantAccount()
  const isCurrent = beginTurn(question)
  showAnswer('Проверяю доступные сведения…', [], 'search')
  try {
    const { text, action } = await diagnoseTrouble(topic)
    if (!isCurrent()) return
    const open = action && {
      key: 'diagnostics',
      label: action.label,
      run: () => openTarget(action.target, account),
    }
    showAnswer(text, open ? [open] : [])
  } catch {
    if (isCurrent()) clarify('Не удалось прочитать состояние. Откройте настройки звука или попробуйте ещё раз.')
  }
}

async function answerPhrase({ phrase, action }: SavedPhrase, isCurrent: () => boolean): Promise<void> {
  const account = assistantAccount()
  if (action.kind === 'note') {
    await openNotes(account)
    if (!isCurrent()) return
  }
  const label = actionLabel(action, account)
  if (!label) return clarify('Сохранённое действие сейчас недоступно.')
  showAnswer(`Моя команда «${phrase}»`, [{ ...actionButton(label, action, account), phrase: undefined }])
}

function answerPlain(kind: PlainIntentKind): void {
  const account = assistantAccount()
  switch (kind) {
    case 'time':
      return showAnswer(new Date().toLocaleTimeString('ru-RU', { timeStyle: 'short' }))
    case 'date':
      return showAnswer(new Date().toLocaleDateString('ru-RU', { dateStyle: 'full' }))
    case 'connection':
      if (!account) return clarify('Войдите в аккаунт, чтобы проверить связь с сервером сообщений.')
      return showAnswer(connectionStateTexts[useSession.getState().conn])
    case 'guide':
      return showAnswer(guideText)
    default:
      return answerFocusCommand(kind)
  }
}

/** "Таймер" alone means the one that runs. */
function redirectToFocus(intent: AssistantIntent): AssistantIntent {
  if ((intent.kind !== 'timer-status' && intent.kind !== 'timer-cancel') || intent.name) return intent
  if (timersStore.getState().timers.some(({ kind }) => kind !== 'due')) return intent
  if (focusTimerStore.getState().timer.kind === 'idle') return intent
  return { kind: intent.kind === 'timer-status' ? 'focus-status' : 'focus-cancel' }
}

function answerIntent(intent: AssistantIntent, isCurrent: () => boolean): void {
  const account = assistantAccount()
  switch (intent.kind) {
    case 'invalid':
      return clarify(intent.text)
    case 'note-create':
      if (hasNoteText()) return clarify('Сначала сохраните или закройте черновик.')
      openNoteDraft({ title: intent.title, body: intent.body, handsFree: false })
      return showForms({})
    case 'timer-start':
    case 'timer-list':
    case 'timer-status':
    case 'timer-pause':
    case 'timer-resume':
    case 'timer-cancel':
      return handleTimerCommand(intent, isCurrent)
    case 'draft-task':
    case 'memory':
      if (!account) return clarify('Войдите в аккаунт, чтобы воспользоваться этой командой.')
      if (intent.kind === 'memory') {
        const { text, showList } = intent
        return showForms({ memoryRequest: { text, showList }, memoryShown: true })
      }
      beginMessageDraft(intent.note, intent.contact)
      return showForms({ draftTask: { id: turnId() } })
    case 'settings':
      return showAnswer('Могу открыть нужный раздел.', [actionButton(intent.title, intent.target, account)])
    case 'navigate': {
      const { title, destination } = intent
      const refusal = accountPlaceRefusal(destination, account)
      if (refusal) return clarify(refusal)
      return showAnswer('Могу открыть нужный раздел.', [
        actionButton(title, { kind: 'navigate', destination }, account),
      ])
    }
    case 'focus': {
      const { minutes } = intent
      return showAnswer('Начать таймер фокуса?', [
        actionButton(`Начать · ${minutes} мин`, { kind: 'focus', minutes }, account),
      ])
    }
    case 'note':
    case 'chat':
    case 'cabin':
      return void answerSearch(intent, isCurrent)
    default:
      return answerPlain(intent.kind)
  }
}

/** A phrase of the user's own wins over commands, and those over troubles and help. */
export function submitQuestion(): void {
  const question = conversation.getState().question.trim()
  const account = assistantAccount()
  if (!question || !isAssistantAccountActive(account)) return
  const phrase = findPhrase(account, question) ?? findPhrase(account, commandText(question))
  if (phrase) return void answerPhrase(phrase, beginTurn(question))
  const intent = parseAssistantCommand(question)
  if (intent) return answerIntent(redirectToFocus(intent), beginTurn(question))
  const topic = classifyTroubleTopic(question)
  if (topic) return void answerTrouble(topic, question)
  beginTurn(question)
  const meant = account ? chatsMeant(chatsByName(), question) : []
  if (meant.length === 0) return answerHelp(question)
  const buttons = meant.map(({ jid, name }) => actionButton(name, { kind: 'chat', id: jid }, account))
  showAnswer('Сам я не звоню и не пишу, но открою чат. Трубка там вверху, поле для письма внизу.', buttons)
}

/** A spoken command only fills the question field; that for a new note opens its form, so that dictation goes on. */
export function takeSpokenCommand(said: string): void {
  const intent = findPhrase(assistantAccount(), said) ? null : parseAssistantCommand(said)
  if (intent?.kind !== 'note-create' || hasNoteText()) {
    dropEmptyNoteDraft()
    return fillQuestion(said)
  }
  beginTurn(said)
  const handsFree = voiceStateStore.getState().mode === 'dictation'
  openNoteDraft({ title: intent.title, body: intent.body, handsFree })
  showForms({})
}
