import { useEffect, useRef } from 'react'
import { liquidSurface } from '@/look/backdrops/skySurface'
import { keepDrawn } from '@/look/backdrops/skyThread'
import { animate } from '@/look/canvas/frameLoop'
import { onThemeSnapshot, type ThemeSnapshot, themeSnapshot } from '@/look/canvas/themeSnapshot'
import { Icon } from '@/look/icons/Icon'
import { flow, GLASS_SIDE, isCalm, kick, lean, type Liquid, STILL } from '@/look/liquid/liquid'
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
/** Only one of so many frames is drawn while nobody stirs the liquid. */
const CALM_FRAMES = 4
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
 * Moves the liquid, by itself and with the pointer on the button around it. It moves all day, so another thread draws it:
 * whatever changes in the page has it styled and composed for every frame.
 */
function stir(glass: HTMLElement): () => void {
  const surface = liquidSurface(glass)
  const picture = surface.canvas
  const side = Math.round(SIDE * Math.max(2, devicePixelRatio))
  surface.resize({ width: GLASS_SIDE, height: GLASS_SIDE, ratio: side / GLASS_SIDE })
  let liquid: Liquid = STILL
  let moving = false
  let unshown = 0

  const show = (animated: boolean) => {
    if (animated !== moving) picture.dataset.animate = animated ? 'on' : 'off'
    moving = animated
    return surface.draw(liquid)
  }
  const colour = ({ palette: { gold, goldLight, black } }: ThemeSnapshot) =>
    void surface.draw({ gold, goldLight, black })
  picture.dataset.animate = 'off'
  colour(themeSnapshot())
  const stopLook = onThemeSnapshot(colour)
  const stop = animate(picture, {
    fps: { full: 30, light: 15 },
    draw(seconds, light) {
      liquid = flow(liquid, seconds, light)
      // Left alone, it moves by less than anybody sees from one frame to the next.
      if (moving && isCalm(liquid) && ++unshown < CALM_FRAMES) return undefined
      unshown = 0
      return show(true)
    },
    rest() {
      liquid = STILL
      void show(false)
    },
  })

  const button = glass.closest('button')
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
    stopLook()
    surface.end()
    for (const event of events) button?.removeEventListener(event, play)
  }
}
