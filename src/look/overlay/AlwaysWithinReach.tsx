import type { ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { useToastsAside } from './toastPlace'
import { urgentLayer } from './urgentLayer'

/**
 * For what must be seen and pressed at any moment, as an emergency stop or a request that runs out: it stays within
 * reach over dialogs and over a full-screen video, and toasts keep clear of it. Each child places itself in the window.
 */
export function AlwaysWithinReach({ children }: { children: ReactNode }) {
  useToastsAside()
  return createPortal(children, urgentLayer())
}
