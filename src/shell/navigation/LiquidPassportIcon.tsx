import { useId } from 'react'
import type { ConnectionStatus } from '@/shell/navigation/connectionStatus'
import { BACK_LEVEL, liquidBelow, STILL_WAVES, surfaceLine } from '@/shell/navigation/liquidWave'

const BUBBLES = [
  { x: 19, radius: 1.6 },
  { x: 43, radius: 1 },
  { x: 29, radius: 1.2 },
]

const [FRONT, BACK] = [surfaceLine(STILL_WAVES[0]), surfaceLine(STILL_WAVES[1], BACK_LEVEL)]

/** The passport: a small glass of liquid with the state of the connection at its corner. */
export function LiquidPassportIcon({ state }: Pick<ConnectionStatus, 'state'>) {
  const id = useId()
  return (
    <span className="liquid" data-state={state} aria-hidden>
      <svg viewBox="0 0 64 64">
        <defs>
          <linearGradient id={`${id}-gold`} x1="0" y1="0" x2="0" y2="1">
            <stop offset="0" className="liquid-top" />
            <stop offset="1" className="liquid-deep" />
          </linearGradient>
          <clipPath id={`${id}-glass`}>
            <rect x="7" y="6" width="50" height="52" rx="10" />
          </clipPath>
        </defs>
        <rect className="liquid-body" x="5" y="4" width="54" height="56" rx="12" />
        <g clipPath={`url(#${id}-glass)`}>
          <path className="liquid-back" d={liquidBelow(BACK)} />
          <path fill={`url(#${id}-gold)`} d={liquidBelow(FRONT)} />
          <path className="liquid-surface" d={FRONT} />
          {BUBBLES.map(({ x, radius }, index) => (
            <circle key={x} className="liquid-bubble" cx={x} cy={44 + 4 * index} r={radius} />
          ))}
          <g className="liquid-globe">
            <circle cx="32" cy="24" r="6.4" />
            <ellipse cx="32" cy="24" rx="2.6" ry="6.4" />
            <path d="M25.6 24h12.8" />
          </g>
          <path className="liquid-shine" d="M13 14v34" />
        </g>
        <path className="liquid-shine" d="M16 8.5h12" />
      </svg>
      {state !== 'ok' && <span className="liquid-mark">{state === 'offline' && '!'}</span>}
    </span>
  )
}
