import type { AnimationEvent, MouseEvent } from 'react'
import { type DeliveryState, deliveryStateTexts } from '@/chat/messages/deliveryState'
import './delivery.css'

const TICK = <path d="m2 7.4 3 3.1 6.6-7" />
const LOCK = <path d="M3 6.2h8v5.6H3zM4.8 6V4.4a2.2 2.2 0 0 1 4.4 0V6" />
const WAITING = (
  <>
    <circle className="delivery-orbit-dashed" cx="7" cy="7" r="5" />
    <circle className="delivery-body delivery-satellite delivery-slow" cx="7" cy="2" r="1.4" />
  </>
)

const BROKEN_OFF = (
  <>
    <path d="M9.4 2.6A5 5 0 1 0 11.6 9" />
    <circle className="delivery-body" cx="12.2" cy="4.4" r="1.4" />
  </>
)

/** A small orbit tells that the message is still under way; ticks, that it has arrived. */
const GLYPHS: Record<DeliveryState, React.ReactNode> = {
  encrypting: (
    <>
      <circle className="delivery-orbit-drawn" cx="7" cy="7" r="5" />
      <circle className="delivery-body" cx="7" cy="7" r="1.5" />
      <circle className="delivery-body delivery-satellite" cx="7" cy="2" r="1.3" />
    </>
  ),
  trust: LOCK,
  approval: LOCK,
  reader: WAITING,
  members: WAITING,
  keys: WAITING,
  disk: WAITING,
  serverDisk: WAITING,
  waiting: WAITING,
  absent: WAITING,
  retrying: WAITING,
  server: TICK,
  read: (
    <>
      <path d="m.8 7.6 2.7 2.8 5.7-6.3" />
      <path d="m6.2 9.6.9.8 6-6.3" />
    </>
  ),
  failed: BROKEN_OFF,
  ended: BROKEN_OFF,
}

/** Each step has the page painted, so all dots take theirs in the same frame. */
function keepInStep({ currentTarget }: AnimationEvent<SVGSVGElement>): void {
  for (const turn of currentTarget.getAnimations({ subtree: true })) turn.startTime = 0
}

interface DeliveryMarkProps {
  state: DeliveryState
  /** Why it failed. */
  error?: string
  onRetry?: () => void
}

export function DeliveryMark({ state, error, onRetry }: DeliveryMarkProps) {
  const says = deliveryStateTexts[state]
  const why = state === 'failed' && error ? error.replace(/\.$/, '') : ''
  const text = why.startsWith(says) ? why : [says, why].filter(Boolean).join(': ')
  const glyph = (
    <svg viewBox="0 0 14 14" width="14" height="14" aria-hidden onAnimationStart={keepInStep}>
      {GLYPHS[state]}
    </svg>
  )
  const className = `delivery delivery-${state}`
  if (state !== 'failed' || !onRetry)
    return (
      <span className={className} role="img" title={text} aria-label={text}>
        {glyph}
      </span>
    )
  const retry = (event: MouseEvent) => {
    event.stopPropagation()
    onRetry()
  }
  return (
    <button
      type="button"
      className={className}
      title={`${text}. Нажмите – отправим снова`}
      aria-label={`${text}. Отправить снова`}
      onClick={retry}
    >
      {glyph}
    </button>
  )
}
