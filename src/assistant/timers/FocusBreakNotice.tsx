import { useEffect } from 'react'
import { armFocusTimer, cancelFocusTimer, focusTimerStore, snoozeFocusBreak } from '@/assistant/timers/focusTimer'
import { usePageVisible } from '@/core/window/usePageVisible'
import { Button } from '@/look/controls/Button'
import { Notice } from '@/look/controls/Notice'

/** The focus timer makes no sound: this is its only reminder. */
export function FocusBreakNotice({ busy }: { busy: boolean }) {
  const isDue = focusTimerStore(({ timer }) => timer.kind === 'due')
  const visible = usePageVisible()
  useEffect(() => {
    if (!visible) return undefined
    armFocusTimer() // the browser may have put its timeout off
    window.addEventListener('focus', armFocusTimer)
    window.addEventListener('pageshow', armFocusTimer)
    return () => {
      window.removeEventListener('focus', armFocusTimer)
      window.removeEventListener('pageshow', armFocusTimer)
    }
  }, [visible])
  if (!visible || busy || !isDue) return null
  return (
    <Notice
      icon="tre-dj"
      label="Напоминание ТРЕ"
      title="ТРЕ · Время сделать перерыв"
      action={
        <>
          <Button small kind="plain" onClick={snoozeFocusBreak}>
            Через 5 мин
          </Button>
          <Button small onClick={cancelFocusTimer}>
            Готово
          </Button>
        </>
      }
    />
  )
}
