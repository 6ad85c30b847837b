import { useEffect, useState } from 'react'
import { usePageVisible } from '@/core/window/usePageVisible'

/** Draws its digits anew with each second that passes before the deadline, and none while nobody sees them. */
export function Countdown({ deadline, text }: { deadline: number; text: () => string }) {
  const visible = usePageVisible()
  const [, setSeconds] = useState<number>()
  useEffect(() => {
    if (!visible) return undefined
    let timer: ReturnType<typeof setTimeout>
    const tick = () => {
      const left = deadline - Date.now()
      setSeconds(Math.ceil(left / 1000))
      if (left > 0) timer = setTimeout(tick, left % 1000 || 1000)
    }
    timer = setTimeout(tick)
    return () => clearTimeout(timer)
  }, [deadline, visible])
  return (
    <span role="timer" className="assistant-timer-digits">
      {text()}
    </span>
  )
}
