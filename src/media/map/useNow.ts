import { useEffect, useState } from 'react'

const TICK_MS = 5000

/** The time in milliseconds, anew every few seconds while it passes: "now" turns into "a minute ago" by itself. */
export function useNow(passes = true): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (!passes) return undefined
    const timer = setInterval(() => setNow(Date.now()), TICK_MS)
    return () => clearInterval(timer)
  }, [passes])
  return now
}
