import { useEffect, useRef } from 'react'
import { liquidSurface } from '@/look/backdrops/skySurface'
import { keepDrawn } from '@/look/backdrops/skyThread'
import { onMotion } from '@/look/canvas/frameLoop'
import { isMotionLight } from '@/look/canvas/motion'
import { onThemeSnapshot, type ThemeSnapshot, themeSnapshot } from '@/look/canvas/themeSnapshot'
import { Icon } from '@/look/icons/Icon'
import { GLASS_SIDE } from '@/look/liquid/liquid'
import type { ConnectionStatus } from '@/settings/status/connectionStatus'
import type { UpdateView } from '@/settings/status/updateView'

/** The passport: a small glass of liquid with the state of the connection at its corner. */
export function LiquidPassportIcon({ status }: { status: Pick<ConnectionStatus, 'state' | 'update'> }) {
  const { state } = status
  const update = status.update ?? AVAILABLE
  const glass = useRef<HTMLSpanElement>(null)
  useEffect(() => keepDrawn(() => stir(glass.current!)), [])
  return (
    <span className="liquid" data-state={state} data-update={state === 'update' ? update.phase : undefined} aria-hidden>
      <span className="liquid-glass" ref={glass}>
        <svg viewBox="0 0 64 64">
          <rect className="liquid-body" x="5" y="4" width="54" height="56" rx="12" />
          <g className="liquid-globe">
            <circle cx="32" cy="24" r="6.4" />
            <ellipse cx="32" cy="24" rx="2.6" ry="6.4" />
            <path d="M25.6 24h12.8" />
          </g>
          <path className="liquid-shine" d="M13 14v34M16 8.5h12" />
        </svg>
      </span>
      {state === 'update' ? <UpdateRing {...update} /> : <span className="liquid-mark" />}
    </span>
  )
}

type Ring = Pick<UpdateView, 'phase' | 'percent'>

/** In CSS pixels. */
const SIDE = 26
const AVAILABLE: Ring = { phase: 'available', percent: 0 }

/** An orbit that fills while the update comes. */
function UpdateRing({ phase, percent }: Ring) {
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

/**
 * Tells the liquid what the pointer does on the button around it. It moves all day, so another thread moves and draws it:
 * whatever changes in the page has it styled and composed for every frame.
 */
function stir(glass: HTMLElement): () => void {
  const surface = liquidSurface(glass)
  const picture = surface.canvas
  const side = Math.round(SIDE * Math.max(2, devicePixelRatio))
  surface.resize({ width: GLASS_SIDE, height: GLASS_SIDE, ratio: side / GLASS_SIDE })
  let moving = false

  const colour = ({ palette: { gold, goldLight, black } }: ThemeSnapshot) =>
    void surface.draw({ gold, goldLight, black })
  picture.dataset.animate = 'off'
  colour(themeSnapshot())
  const stopLook = onThemeSnapshot(colour)
  const stop = onMotion(picture, (moves) => {
    moving = moves
    picture.dataset.animate = moves ? 'on' : 'off'
    void surface.draw({ pace: moves ? (isMotionLight() ? 'light' : 'full') : 'still' })
  })

  const button = glass.closest('button')
  const play = (event: Event) => {
    if (!moving || !button) return
    const { left, width } = button.getBoundingClientRect()
    const pointer = event instanceof PointerEvent ? event : undefined
    const across = pointer ? Math.max(0, Math.min(1, (pointer.clientX - left) / width)) : 0.5
    if (event.type === 'pointerenter') void surface.draw({ kick: (across - 0.5) * 16 })
    else if (event.type === 'pointermove') void surface.draw({ across, moved: pointer?.movementX ?? 0 })
    else if (event.type === 'pointerdown' || event.type === 'focus') void surface.draw({ kick: 13 })
    else void surface.draw({ across: 0.5, moved: 0 })
  }
  const events = ['pointerenter', 'pointermove', 'pointerdown', 'focus', 'pointerleave', 'pointercancel', 'blur']
  for (const event of events) button?.addEventListener(event, play)
  return () => {
    stop()
    stopLook()
    void surface.draw({ pace: 'still' })
    surface.end()
    for (const event of events) button?.removeEventListener(event, play)
  }
}
