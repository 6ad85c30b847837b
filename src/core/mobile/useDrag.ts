import { type PointerEvent, useRef } from 'react'

/** How far a press went from where it began, in pixels. */
export interface Way {
  x: number
  y: number
}

interface Drag<Held> {
  /** Answers what must be known until the end, as what to put back; nothing where no drag begins. */
  begin: (event: PointerEvent<HTMLElement>) => Held | undefined
  move: (way: Way, held: Held) => void
  letGo?: (way: Way, held: Held) => void
  /** The page scrolls, a call comes up, the system has a gesture of its own: nobody let go there. */
  putBack: (held: Held) => void
}

/** A thumb on what still scrolls stops it, and sends no more scroll events than those under way. */
const STILL_SCROLLING_MS = 60
let scrolledAt = -Infinity
const noteScroll = ({ timeStamp }: Event) => void (scrolledAt = timeStamp)
globalThis.document?.addEventListener('scroll', noteScroll, { capture: true, passive: true })

/** Whether a press that begins now only stops the page. */
export const stopsScrolling = (): boolean => performance.now() - scrolledAt < STILL_SCROLLING_MS

/**
 * What a finger began counts only when it lets go where it meant to. A touch that scrolls or is taken away puts
 * everything back as it was.
 */
export function useDrag<Held>({ begin, move, letGo, putBack }: Drag<Held>) {
  const press = useRef<{ pointer: number; x: number; y: number; held: Held }>(undefined)

  function follow({ pointerId, clientX, clientY }: PointerEvent, then: typeof move): void {
    if (press.current?.pointer !== pointerId) return
    const { x, y, held } = press.current
    then({ x: clientX - x, y: clientY - y }, held)
  }
  function end(event: PointerEvent, then: typeof letGo): void {
    follow(event, (way, held) => {
      press.current = undefined
      then?.(way, held)
    })
  }

  return {
    onPointerDown(event: PointerEvent<HTMLElement>): void {
      if (event.button !== 0) return
      const held = begin(event)
      const { pointerId: pointer, clientX: x, clientY: y } = event
      press.current = held === undefined ? undefined : { pointer, x, y, held }
    },
    onPointerMove: (event: PointerEvent) => follow(event, move),
    onPointerUp: (event: PointerEvent) => end(event, letGo),
    onPointerCancel: (event: PointerEvent) => end(event, (_way, held) => putBack(held)),
  }
}
