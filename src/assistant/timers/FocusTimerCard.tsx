import { Countdown } from '@/assistant/timers/Countdown'
import { cancelFocusTimer, focusTimerStore } from '@/assistant/timers/focusTimer'
import { formatCountdown } from '@/assistant/timers/timerTexts'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import './timers.css'

/** For a timer that runs or is due. */
export function FocusTimerCard() {
  const { timer } = focusTimerStore()
  return (
    <Card aria-label="Таймер фокуса" className="assistant-focus">
      <h3>{timer.kind === 'running' && timer.phase === 'snooze' ? 'До перерыва' : 'Фокус'}</h3>
      {timer.kind === 'running' && <Countdown deadline={timer.deadline} text={() => formatCountdown(timer.deadline)} />}
      {timer.kind === 'due' && <span>Время перерыва</span>}
      <Button small onClick={cancelFocusTimer}>
        {timer.kind === 'due' ? 'Готово' : 'Отменить'}
      </Button>
    </Card>
  )
}
