import { useState } from 'react'
import { Countdown } from '@/assistant/timers/Countdown'
import {
  changeNamedTimer,
  type NamedTimer,
  startNamedTimer,
  type TimerChange,
  type TimerResult,
  timersStore,
} from '@/assistant/timers/namedTimers'
import {
  formatTimerClock,
  timerDisplayName,
  timerRemainingSeconds,
  timerResultText,
} from '@/assistant/timers/timerTexts'
import { detectPlatform, looksLikePhone } from '@/core/platform/detect'
import { Button } from '@/look/controls/Button'
import { Disclosure } from '@/look/controls/Disclosure'
import { Row } from '@/look/controls/Row'
import './timers.css'

const QUICK_MINUTES = [1, 5, 10]

/** Phones stop the pages of their browsers. */
const diesInPocket = () => detectPlatform() === 'web' && looksLikePhone()

/** A higher `openRequest` opens the list again. */
export function TimerList({ jid, openRequest }: { jid: string | null; openRequest: number }) {
  const { timers, available } = timersStore()
  const [open, setOpen] = useState(false)
  const [failure, setFailure] = useState('')
  const show = async (change: Promise<TimerResult>) => setFailure(timerResultText(await change))
  return (
    <Disclosure
      key={openRequest}
      title={timers.length > 0 ? `Таймеры ${timers.length}` : 'Таймеры'}
      open={openRequest > 0}
      onToggle={setOpen}
    >
      {available ? (
        <>
          {timers.map((timer) => (
            <TimerRow
              key={timer.id}
              timer={timer}
              ticking={open}
              change={(change) => void show(changeNamedTimer(jid, timer.id, change))}
            />
          ))}
          {diesInPocket() && timers.some(({ kind }) => kind === 'running') && (
            <p className="ui-hint">Сигнал прозвучит, пока Tremzor открыт и экран не погас.</p>
          )}
          <div role="group" aria-label="Быстрый таймер" className="assistant-quick-timers">
            {QUICK_MINUTES.map((minutes) => (
              <Button key={minutes} small onClick={() => void show(startNamedTimer(jid, minutes * 60, ''))}>
                {`${minutes} мин`}
              </Button>
            ))}
          </div>
        </>
      ) : (
        <p>Таймеры недоступны на этом устройстве.</p>
      )}
      {failure && <p role="status">{failure}</p>}
    </Disclosure>
  )
}

interface TimerRowProps {
  timer: NamedTimer
  ticking: boolean
  change: (change: TimerChange) => void
}

function TimerRow({ timer, ticking, change }: TimerRowProps) {
  const { kind } = timer
  const clock = () => formatTimerClock(timerRemainingSeconds(timer))
  return (
    <Row
      title={timerDisplayName(timer)}
      detail={
        kind === 'due' ? (
          'Время вышло'
        ) : kind === 'running' && ticking ? (
          <Countdown deadline={timer.deadline} text={clock} />
        ) : (
          <>
            <span role="timer">{clock()}</span>
            {kind === 'paused' && ' · Пауза'}
          </>
        )
      }
    >
      {kind !== 'due' && (
        <Button small kind="plain" onClick={() => change(kind === 'paused' ? 'resume' : 'pause')}>
          {kind === 'paused' ? 'Продолжить' : 'Пауза'}
        </Button>
      )}
      <Button small kind="plain" onClick={() => change(kind === 'due' ? 'dismiss' : 'cancel')}>
        {kind === 'due' ? 'Готово' : 'Отменить'}
      </Button>
    </Row>
  )
}
