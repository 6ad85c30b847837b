import { useEffect, useEffectEvent, useState } from 'react'
import { useAssistantAccount } from '@/assistant/account'
import { ringDue } from '@/assistant/timers/dueAlarm'
import { watchTimers } from '@/assistant/timers/dueWatcher'
import { changeNamedTimer, type NamedTimer, timersStore } from '@/assistant/timers/namedTimers'
import { timerSignalReady } from '@/assistant/timers/timerSignal'
import { dueTitle, timerResultText } from '@/assistant/timers/timerTexts'
import { Button } from '@/look/controls/Button'
import { Notice } from '@/look/controls/Notice'

/** Watches the account's timers for this window, and shows the first one whose time is up. */
export function DueTimerHost({ blocked }: { blocked: boolean }) {
  const jid = useAssistantAccount()
  const { timers } = timersStore()
  const isBusy = useEffectEvent(() => blocked)
  useEffect(() => {
    let endRinging = () => {}
    const ring = (due: readonly NamedTimer[]) => {
      endRinging()
      endRinging = ringDue(due, () => isBusy())
    }
    const stop = watchTimers(jid, ring, timerSignalReady)
    return () => {
      stop()
      endRinging()
    }
  }, [jid])
  const due = timers.filter(({ kind }) => kind === 'due')
  const [first] = due
  if (blocked || !first) return null
  return <DueTimerNotice key={first.id} timer={first} more={due.length - 1} jid={jid} />
}

function DueTimerNotice({ timer, more, jid }: { timer: NamedTimer; more: number; jid: string | null }) {
  const [failure, setFailure] = useState('')
  const dismiss = async () => setFailure(timerResultText(await changeNamedTimer(jid, timer.id, 'dismiss')))
  return (
    <Notice
      icon="tre-dj"
      label="Таймер ТРЕ"
      title={dueTitle(timer.name)}
      action={
        <Button small onClick={() => void dismiss()}>
          Готово
        </Button>
      }
    >
      {more > 0 && <p>{`Ещё ${more}`}</p>}
      {failure && <p>{failure}</p>}
    </Notice>
  )
}
