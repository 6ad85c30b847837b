import { type ReactNode, useEffect, useState } from 'react'
import { SpaceBackdrop } from '@/look/backdrops/SpaceBackdrop'
import { LoginMatter } from '@/look/splash/LoginMatter'

interface BootSplashProps {
  status?: string
  action?: ReactNode
  /** It may be over at once, and then begins no pictures that flash by. */
  brief?: boolean
}

const BRIEF_MS = 150

/** Fills the window while the program isn't ready. */
export function BootSplash({ status, action, brief = false }: BootSplashProps) {
  const [pictured, setPictured] = useState(!brief)
  useEffect(() => {
    const timer = setTimeout(setPictured, BRIEF_MS, true)
    return () => clearTimeout(timer)
  }, [])
  return (
    <div className="boot-splash">
      {pictured && <SpaceBackdrop density={1.15} />}
      {pictured && <LoginMatter centered />}
      <p className="boot-title">TREMZOR</p>
      {status && (
        <p className={action ? 'status with-action' : 'status'} role="status">
          {status}
          {action}
        </p>
      )}
    </div>
  )
}
