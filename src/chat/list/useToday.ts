import { useEffect, useState } from 'react'
import { onWindowModeChange } from '@/core/window/windowMode'

const startOfDay = (days = 0) => {
  const now = new Date()
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() + days).getTime()
}

/** The start of the current day: changes only when labels such as "вчера" do. */
export function useToday(): number {
  const [today, setToday] = useState(startOfDay)
  useEffect(() => {
    const check = () => setToday(startOfDay())
    const timer = setTimeout(check, startOfDay(1) - Date.now() + 50)
    const stopWatching = onWindowModeChange(check) // a sleeping device runs no timers
    return () => {
      clearTimeout(timer)
      stopWatching()
    }
  }, [today])
  return today
}
