import { wait } from '@/core/wait'
import { type ReactNode, useEffect, useState } from 'react'
import { runAfterStart } from '@/core/afterStart'
import { LoadingSplash } from '@/shell/main/LoadingSplash'
import { useOverdue } from '@/shell/main/useOverdue'

const SHORTEST_MS = 3000
/** The cover's last frame and the first sight of the chats come first. */
const REST_MS = 1000

interface BootCoverProps {
  until: () => Promise<unknown>
  /** Something else covers the window. */
  hidden: boolean
  /** What may only show afterwards. */
  children: ReactNode
}

/** Hides the main window until it is filled, so that nobody watches that. */
export function BootCover({ until, hidden, children }: BootCoverProps) {
  const [phase, setPhase] = useState<'shown' | 'leaving' | 'gone'>('shown')
  const overdue = useOverdue()
  useEffect(() => {
    const shortest = wait(SHORTEST_MS)
    // On a phone that is locked by then no animation would end.
    void Promise.allSettled([shortest, until()]).then(() => setPhase(document.hidden ? 'gone' : 'leaving'))
  }, [until])
  useEffect(() => {
    if (phase !== 'gone') return undefined
    const timer = setTimeout(() => void runAfterStart(), REST_MS)
    return () => clearTimeout(timer)
  }, [phase])
  if (hidden) return null
  if (phase === 'gone') return children
  return (
    <div
      className={`boot-cover ${phase}`}
      aria-hidden={!overdue}
      onAnimationEnd={({ target, currentTarget }) => target === currentTarget && setPhase('gone')}
    >
      <LoadingSplash overdue={overdue} />
    </div>
  )
}
