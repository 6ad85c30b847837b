import { useEffect, useState } from 'react'

const TICK_MS = 5000

/** The time in milliseconds, anew every few seconds: "now" turns into "a minute ago" by itself. */
export function useNow(): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), TICK_MS)
    return () => clearInterval(timer)
  }, [])
  return now
}
