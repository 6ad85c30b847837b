import { useEffect, useId, useRef } from 'react'
import { animate } from '@/look/canvas/frameLoop'
import { Icon } from '@/look/icons/Icon'
import type { ConnectionStatus, UpdateView } from '@/shell/navigation/connectionStatus'
import { flow, kick, lean, type Liquid, liquidShape, STILL } from '@/shell/navigation/liquid'

const REST = liquidShape(STILL)
const BUBBLES = [
  { x: 19, radius: 1.6 },
  { x: 43, radius: 1 },
  { x: 29, radius: 1.2 },
]

/** The passport: a small glass of liquid with the state of the connection at its corner. */
export function LiquidPassportIcon({ status }: { status: ConnectionStatus }) {
  const { state, update = AVAILABLE } = status
  const id = useId()
  const picture = useRef<SVGSVGElement>(null)
  useEffect(() => (picture.current ? stir(picture.current) : undefined), [])
  return (
    <span className="liquid" data-state={state} data-update={state === 'update' ? update.phase : undefined} aria-hidden>
      <svg ref={picture} viewBox="0 0 64 64">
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
          <path className="liquid-back" d={REST.back} />
          <path className="liquid-front" fill={`url(#${id}-gold)`} d={REST.front} />
          <path className="liquid-surface" d={REST.line} />
          {BUBBLES.map(({ x, radius }, index) => (
            <circle key={x} className="liquid-bubble" cx={x} cy={REST.bubbles[index]} r={radius} />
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
      {state === 'update' ? <UpdateRing {...update} /> : <span className="liquid-mark" />}
    </span>
  )
}

const AVAILABLE: UpdateView = { phase: 'available', percent: 0 }

/** An orbit that fills while the update comes. */
function UpdateRing({ phase, percent }: UpdateView) {
  const done = { available: 20, downloading: Math.max(0, Math.min(100, percent)), ready: 100 }[phase]
  return (
    <>
      <svg className="liquid-orbit" viewBox="0 0 64 64">
        <rect x="2" y="2" width="60" height="60" rx="16" />
        {done > 0 && (
          <rect x="2" y="2" width="60" height="60" rx="16" pathLength="100" strokeDasharray={`${done} 100`} />
        )}
      </svg>
      <span className="liquid-update">{phase === 'downloading' ? <Icon name="arrow-down" size={9} /> : '!'}</span>
    </>
  )
}

/** Moves the liquid, by itself and with the pointer on the button around it. Draws straight into the picture. */
function stir(picture: SVGSVGElement): () => void {
  const path = (name: string) => picture.querySelector(`.liquid-${name}`)
  const [front, back, line] = [path('front'), path('back'), path('surface')]
  const bubbles = picture.querySelectorAll('.liquid-bubble')
  let liquid: Liquid = STILL
  let moving = false

  const show = (animated: boolean) => {
    moving = animated
    picture.dataset.animate = animated ? 'on' : 'off'
    const shape = liquidShape(liquid)
    front?.setAttribute('d', shape.front)
    back?.setAttribute('d', shape.back)
    line?.setAttribute('d', shape.line)
    for (const [index, bubble] of bubbles.entries()) bubble.setAttribute('cy', shape.bubbles[index]!.toFixed(2))
  }
  const stop = animate(picture, {
    fps: { full: 30, light: 15 },
    draw(seconds, light) {
      liquid = flow(liquid, seconds, light)
      show(true)
    },
    rest() {
      liquid = STILL
      show(false)
    },
  })

  const button = picture.closest('button')
  const play = (event: Event) => {
    if (!moving || !button) return
    const { left, width } = button.getBoundingClientRect()
    const pointer = event instanceof PointerEvent ? event : undefined
    const across = pointer ? Math.max(0, Math.min(1, (pointer.clientX - left) / width)) : 0.5
    if (event.type === 'pointerenter') liquid = kick(liquid, (across - 0.5) * 16)
    else if (event.type === 'pointermove') liquid = lean(liquid, across, pointer?.movementX ?? 0)
    else if (event.type === 'pointerdown' || event.type === 'focus') liquid = kick(liquid, 13)
    else liquid = { ...liquid, target: 0 }
  }
  const events = ['pointerenter', 'pointermove', 'pointerdown', 'focus', 'pointerleave', 'pointercancel', 'blur']
  for (const event of events) button?.addEventListener(event, play)
  return () => {
    stop()
    for (const event of events) button?.removeEventListener(event, play)
  }
}
