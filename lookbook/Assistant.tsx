import { useState } from 'react'
import { AssistantLauncher } from '@/assistant/robot/AssistantLauncher'
import { type AssistantPose, AssistantRobot } from '@/assistant/robot/AssistantRobot'
import { focusTimerStore } from '@/assistant/timers/focusTimer'
import { FocusTimerCard } from '@/assistant/timers/FocusTimerCard'
import { type NamedTimer, timersStore } from '@/assistant/timers/namedTimers'
import { TimerList } from '@/assistant/timers/TimerList'
import { Card } from '@/look/controls/Card'
import { Icon } from '@/look/icons/Icon'

const poses: AssistantPose[] = [
  'idle',
  'hello',
  'attention',
  'search',
  'clarify',
  'result',
  'sleep',
  'laugh',
  'surprise',
]

/** The robot in every pose, large and small; a press plays its motion again. */
export function Assistant() {
  const [presses, setPresses] = useState(0)
  return (
    <Card title="ТРЕ" id="assistant">
      <div className="book-line">
        {poses.map((pose) => (
          <button key={pose} type="button" title={pose} onClick={() => setPresses(presses + 1)}>
            <AssistantRobot pose={pose} motionKey={presses} />
            <AssistantRobot pose={pose} motionKey={presses} compact />
          </button>
        ))}
        <AssistantRobot speaking />
      </div>
      <div className="book-line">
        <AssistantLauncher variant="chrome" />
        <AssistantLauncher variant="hero" />
        <Icon name="tre-dj" size={24} />
        <Icon name="tre-dj" size={48} />
      </div>
      <Timers />
    </Card>
  )
}

const deadline = Date.now() + 1_500_000
const timers: NamedTimer[] = [
  { id: 'tea', name: 'чай', kind: 'running', deadline },
  { id: 'dough', name: 'Тесто для пирога с капустой', kind: 'paused', remainingMs: 4_000_000 },
  { id: 'over', name: '', kind: 'due', deadline },
]

function Timers() {
  useState(() => {
    timersStore.setState({ timers, available: true })
    focusTimerStore.setState({ timer: { kind: 'running', phase: 'focus', deadline } })
  })
  return (
    <>
      <TimerList jid={null} openRequest={1} />
      <FocusTimerCard />
    </>
  )
}
