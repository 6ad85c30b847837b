import { useEffect, useState } from 'react'
import { LOADING_PATIENCE_MS } from '@/core/wait'

/** Whether somebody has waited for the program for so long that he needs a way on. */
export function useOverdue(): boolean {
  const [overdue, setOverdue] = useState(false)
  useEffect(() => {
    const timer = setTimeout(setOverdue, LOADING_PATIENCE_MS, true)
    return () => clearTimeout(timer)
  }, [])
  return overdue
}
