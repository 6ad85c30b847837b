import { assistantAccount } from '@/assistant/account'
import type { AssistantIntent } from '@/assistant/commands/assistantIntent'
import { foldRussian } from '@/assistant/commands/foldRussian'
import { type ActionButton, clarify, conversation, showAnswer } from '@/assistant/panel/conversation'
import {
  changeNamedTimer,
  type NamedTimer,
  startNamedTimer,
  type TimerChange,
  type TimerResult,
  timersStore,
} from '@/assistant/timers/namedTimers'
import {
  formatDurationWords,
  formatTimerClock,
  timerDisplayName,
  timerRemainingSeconds,
  timerResultText,
} from '@/assistant/timers/timerTexts'

type TimerIntent = Extract<AssistantIntent, { kind: `timer-${string}` }>

/** Counts on when the conversation begins anew: an old number would open nothing. */
let listRequests = 0
const openList = () => conversation.setState({ timerListRequest: ++listRequests })

/** A question with one button. It acts only until the next question. */
function ask(
  question: string,
  isCurrent: () => boolean,
  button: Pick<ActionButton, 'key' | 'label'> & {
    running: string
    change: () => Promise<TimerResult>
    done: string
    onSettled?: () => void
  },
): void {
  const run = async () => {
    if (!isCurrent()) return
    showAnswer(button.running, [], 'search')
    const result = await button.change()
    if (!isCurrent()) return
    button.onSettled?.()
    if (result.ok) showAnswer(button.done)
    else clarify(timerResultText(result))
  }
  showAnswer(question, [{ key: button.key, label: button.label, forThisTurn: true, run: () => void run() }])
}

const CHANGES: Record<TimerChange, { label: string; done: string }> = {
  pause: { label: 'Пауза', done: 'Таймер на паузе.' },
  resume: { label: 'Продолжить', done: 'Отсчёт продолжен.' },
  cancel: { label: 'Остановить', done: 'Таймер остановлен.' },
  dismiss: { label: 'Убрать', done: 'Таймер убран.' },
}

function timerStatus(timer: NamedTimer): string {
  const name = timerDisplayName(timer)
  if (timer.kind === 'due') return `${name} · Время вышло`
  return `${name} · ${timer.kind === 'paused' ? 'Пауза · ' : ''}${formatTimerClock(timerRemainingSeconds(timer))}`
}

/** Why the timer can't be changed so; nothing when it can. */
function alreadySo(kind: TimerIntent['kind'], timer: NamedTimer): string | undefined {
  if (kind === 'timer-pause' && timer.kind !== 'running')
    return timer.kind === 'paused' ? 'Таймер уже на паузе.' : 'Время вышло.'
  if (kind === 'timer-resume' && timer.kind !== 'paused')
    return timer.kind === 'running' ? 'Таймер уже идёт.' : 'Время вышло.'
  return undefined
}

export function handleTimerCommand(intent: TimerIntent, isCurrent: () => boolean): void {
  const account = assistantAccount()
  if (intent.kind === 'timer-start') {
    const { seconds, name } = intent
    const duration = formatDurationWords(seconds)
    const label = name ? `Таймер «${name}»` : 'Таймер'
    return ask(`${label} на ${duration}?`, isCurrent, {
      key: 'timer-start',
      label: `Запустить · ${duration}`,
      running: 'Запускаю таймер…',
      change: () => startNamedTimer(account, seconds, name),
      done: `${label} запущен.`,
      onSettled: openList,
    })
  }
  openList()
  const { timers, available } = timersStore.getState()
  if (!available) return clarify('Таймеры недоступны на этом устройстве.')
  if (intent.kind === 'timer-list')
    return showAnswer(timers.length > 0 ? 'Таймеры в списке ниже.' : 'Список таймеров пуст.')
  const wanted = foldRussian(intent.name)
  const [timer, another] = wanted ? timers.filter(({ name }) => foldRussian(name) === wanted) : timers
  if (!timer) return clarify(wanted ? 'Таймер с таким именем не найден.' : 'Список таймеров пуст.')
  if (another) return clarify('Выберите таймер в списке ниже.')
  if (intent.kind === 'timer-status') return showAnswer(timerStatus(timer))
  const refusal = alreadySo(intent.kind, timer)
  if (refusal) return showAnswer(refusal)
  const change: TimerChange =
    intent.kind === 'timer-pause'
      ? 'pause'
      : intent.kind === 'timer-resume'
        ? 'resume'
        : timer.kind === 'due'
          ? 'dismiss'
          : 'cancel'
  const { label, done } = CHANGES[change]
  ask(`${timerDisplayName(timer)} · ${label}?`, isCurrent, {
    key: intent.kind,
    label,
    running: 'Обновляю таймер…',
    change: () => changeNamedTimer(account, timer.id, change),
    done,
  })
}
