import type { FocusEvent, ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { useCallPipDock } from '@/callui/bar/callPipDocks'
import { useOpenDialogs } from '@/look/dialogs/openDialogs'
import { AlwaysWithinReach } from '@/look/overlay/AlwaysWithinReach'
import { focusOriginOf, rememberFocus, returnFocus } from '@/look/overlay/focusOrigin'
import './bar.css'

interface CallPipProps {
  /** How the call stands. */
  title: string
  /** The same in a word or two, where there is little room. */
  state?: string
  /** With whom. */
  name: string
  warning?: boolean
  /** Its buttons. */
  children: ReactNode
}

function noteOrigin({ currentTarget, relatedTarget }: FocusEvent): void {
  // From nowhere it comes when the window itself gets it back.
  if (relatedTarget instanceof Element && !currentTarget.contains(relatedTarget))
    rememberFocus(currentTarget, focusOriginOf(relatedTarget))
}

/** A call that ends in its bar takes the focused button with it. */
const giveFocusBack = (bar: HTMLElement | null) => () => {
  if (bar?.contains(document.activeElement)) returnFocus(focusOriginOf(bar))
}

/**
 * The bar of a call that goes on beside everything else: in the open chat, or else over the window. A dialog may open by
 * itself, as with the first text of a chat: microphone and hang-up stay within reach.
 */
export function CallPip({ title, state = title, name, warning, children }: CallPipProps) {
  const behindDialog = useOpenDialogs(({ count }) => count > 0)
  const place = useCallPipDock()
  const dock = behindDialog ? undefined : place
  const form = behindDialog ? ' call-pip-above' : dock ? ' call-pip-docked' : ''
  const bar = (
    <div ref={giveFocusBack} className={`call-pip${form}`} onFocus={noteOrigin}>
      <div className={`call-pip-info${warning ? ' call-pip-warning' : ''}`}>
        <i />
        <span className="ui-cut" role="status" title={title}>
          {state}
        </span>
        <small className="ui-cut" title={name}>
          <bdi>{name}</bdi>
        </small>
      </div>
      {children}
    </div>
  )
  if (behindDialog) return <AlwaysWithinReach>{bar}</AlwaysWithinReach>
  return dock ? createPortal(bar, dock) : bar
}
