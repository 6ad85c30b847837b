import { assistantAccount, isAssistantAccountActive } from '@/assistant/account'
import { clarify, showAnswer } from '@/assistant/panel/conversation'
import { armFocusTimer, cancelFocusTimer, focusTimerStore, snoozeFocusBreak } from '@/assistant/timers/focusTimer'
import { formatCountdown } from '@/assistant/timers/timerTexts'

type FocusCommand = 'focus-status' | 'focus-cancel' | 'focus-snooze'

const CONFIRMATIONS = {
  'focus-snooze': {
    question: 'Напомнить через пять минут?',
    label: 'Через 5 мин',
    change: snoozeFocusBreak,
    done: 'Напомню через пять минут.',
  },
  'focus-cancel': {
    question: 'Остановить таймер?',
    label: 'Остановить',
    change: cancelFocusTimer,
    done: 'Таймер остановлен.',
  },
}

export function answerFocusCommand(kind: FocusCommand): void {
  armFocusTimer()
  const { timer } = focusTimerStore.getState()
  if (timer.kind === 'idle') return clarify('Таймер фокуса сейчас не запущен.')
  if (kind === 'focus-status') {
    const left = timer.kind === 'running' ? formatCountdown(timer.deadline) : '0:00'
    return showAnswer(left === '0:00' ? 'Время сделать перерыв.' : `До перерыва ${left}.`)
  }
  if (kind === 'focus-snooze' && timer.kind !== 'due')
    return clarify('Перерыв можно отложить, когда появится напоминание.')
  const { question, label, change, done } = CONFIRMATIONS[kind]
  const account = assistantAccount()
  const run = () => {
    if (!isAssistantAccountActive(account)) return
    if (focusTimerStore.getState().timer !== timer) return clarify('Состояние таймера изменилось. Проверьте его снова.')
    change()
    showAnswer(done)
  }
  showAnswer(question, [{ key: kind, label, run }])
}
