import type { ReactNode } from 'react'
import './hub.css'

/** One column in which a service shows what it offers. */
export const HubPage = ({ children }: { children: ReactNode }) => (
  <div className="hub">
    <div className="hub-column">{children}</div>
  </div>
)
