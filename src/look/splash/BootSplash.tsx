import type { ReactNode } from 'react'
import { SpaceBackdrop } from '@/look/backdrops/SpaceBackdrop'
import { LoginMatter } from '@/look/splash/LoginMatter'

/** Fills the window while the program isn't ready. */
export function BootSplash({ status, action }: { status?: string; action?: ReactNode }) {
  return (
    <div className="boot-splash">
      <SpaceBackdrop density={1.15} />
      <LoginMatter centered />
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
