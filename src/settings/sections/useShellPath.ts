import { useEffect, useState } from 'react'
import { platformBridge } from '@/core/platform/bridgeTypes'

/** Where the desktop shell keeps a file; empty until it answers, and elsewhere. */
export function useShellPath(member: 'profilePath' | 'logPath'): string {
  const [path, setPath] = useState('')
  useEffect(() => {
    let wanted = true
    const ask = async () => {
      const answer: unknown = await platformBridge()?.[member]?.()
      if (wanted && typeof answer === 'string') setPath(answer)
    }
    ask().catch(() => {}) // the folder opens all the same
    return () => void (wanted = false)
  }, [member])
  return path
}
