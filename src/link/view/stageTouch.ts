import { sendDeskWheel } from '@/link/desk/sendInput'
import { fingerScrollToWheel, followRemotePointer, type Point, touchpadPointerMove } from '@/link/view/geometry'
import type { StageView } from '@/link/view/stageView'

const LONG_PRESS_MS = 450
const TAP_MS = 300
const TWO_FINGER_TAP_MS = 280
const SECOND_TAP_MS = 320
const SECOND_TAP_PX = 36
/** A computer takes two clicks for a double one only at the same place, which no finger meets twice. */
const DOUBLE_CLICK_PX = 16
/** A finger that moved no further is a tap. */
const TAP_TRAVEL_PX = 8
const TOUCHPAD_DEAD_PX = 4

interface Touch extends Point {
  startX: number
  startY: number
  at: number
}

const distance = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y)
const start = ({ startX, startY }: Touch): Point => ({ x: startX, y: startY })
const asEvent = ({ x, y }: Point) => ({ clientX: x, clientY: y })

/** Fingers on the stage, in each of the three modes. Only clicks, moves and wheel steps reach the other computer. */
export function touchInput(view: StageView, now: () => number = () => performance.now()) {
  const touches = new Map<number, Touch>()
  let longPress: ReturnType<typeof setTimeout> | undefined
  let longFired = false
  let moved = false
  /** This gesture pressed the left button, and must let it go. */
  let leftHeld = false
  /** Two fingers were down: the one that stays does nothing more. */
  let two: { at: number; moved: boolean; distance: number; middle: Point } | undefined
  let lastTap = { at: -Infinity, x: 0, y: 0 }
  let dragArmed = false
  let lastMoveAt = 0

  const mode = () => view.shown.getState().mode
  const dragLock = () => view.shown.getState().dragLock
  const pair = () => [...touches.values()] as [Touch, Touch]
  const middleOf = ([a, b]: [Touch, Touch]) => ({ x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 })

  function startLongPress(at: () => Point): void {
    clearTimeout(longPress)
    longPress = setTimeout(() => {
      if (moved || touches.size !== 1) return
      longFired = true
      view.click(true, at())
    }, LONG_PRESS_MS)
  }

  function releaseLeft(): void {
    if (leftHeld) view.button(2)
    leftHeld = false
  }

  function scroll(dx: number, dy: number): void {
    const steps = fingerScrollToWheel(dx, dy)
    if (steps.dx !== 0 || steps.dy !== 0) sendDeskWheel(view.pointer.x, view.pointer.y, steps.dx, steps.dy)
  }

  function moveTwo(): void {
    const before = two!
    const fingers = pair()
    const apart = distance(...fingers)
    const middle = middleOf(fingers)
    const [mx, my] = [middle.x - before.middle.x, middle.y - before.middle.y]
    const travel = Math.hypot(mx, my)
    const grown = apart - before.distance
    const hasMoved = before.moved || travel > 3 || Math.abs(grown) > 3
    two = { at: before.at, moved: hasMoved, distance: apart, middle }
    const { zoom } = view.transform
    if (before.distance > 10 && Math.abs(grown) > Math.max(2.5, 0.65 * travel)) {
      view.zoomTo((zoom * apart) / before.distance, view.toStage(asEvent(middle)))
      view.panBy(mx, my)
    } else if (mode() === 'pan' || (mode() === 'direct' && zoom > 1.05)) view.panBy(mx, my)
    else if (view.canControl()) scroll(mx, my)
  }

  /** How one finger moves in each mode. */
  const MOVES = {
    pan(_touch: Touch, step: Point) {
      if (view.transform.zoom > 1.02) view.panBy(step.x, step.y)
      else if (view.canControl() && moved) scroll(step.x, step.y)
    },
    touchpad(touch: Touch, step: Point) {
      if (distance(touch, start(touch)) <= TOUCHPAD_DEAD_PX) return
      const stepMs = now() - lastMoveAt
      lastMoveAt = now()
      if (dragArmed && moved && !leftHeld && view.canControl()) {
        view.button(1)
        leftHeld = true
      }
      view.movePointer(touchpadPointerMove(view.pointer, step, stepMs, view.sizes, view.transform.zoom))
      view.setTransform(followRemotePointer(view.transform, view.pointer, view.sizes))
    },
    direct(touch: Touch) {
      const at = view.toRemote(asEvent(touch))
      if (!at) return
      if (moved && !leftHeld && !longFired && view.canControl()) {
        view.button(1, view.toRemote(asEvent(start(touch))) ?? at)
        leftHeld = true
      }
      view.movePointer(at)
    },
  }

  function tap(touch: Touch): void {
    const isSecond = now() - lastTap.at < SECOND_TAP_MS
    const place = isSecond && distance(touch, lastTap) < DOUBLE_CLICK_PX ? lastTap : touch
    lastTap = { at: now(), x: place.x, y: place.y }
    if (mode() === 'pan') {
      if (!isSecond) return
      view.zoomTo(view.transform.zoom > 1.05 ? 1 : 2.2, view.toStage(asEvent(touch)))
      lastTap.at = -Infinity
    } else if (!view.canControl()) return
    else if (mode() === 'touchpad') {
      if (dragLock()) view.releaseDragLock()
      else view.click(false)
    } else {
      const at = view.toRemote(asEvent(place))
      if (!at) return
      view.pointer = at
      view.click(false, at)
    }
  }

  return {
    down(event: PointerEvent) {
      ;(event.currentTarget as HTMLElement).setPointerCapture(event.pointerId)
      const { clientX: x, clientY: y } = event
      touches.set(event.pointerId, { x, y, startX: x, startY: y, at: now() })
      if (touches.size === 2) {
        clearTimeout(longPress)
        releaseLeft()
        two = { at: now(), moved: false, distance: distance(...pair()), middle: middleOf(pair()) }
      }
      if (touches.size !== 1) return
      longFired = moved = false
      two = undefined
      lastMoveAt = now()
      const isSecond = now() - lastTap.at < SECOND_TAP_MS && distance({ x, y }, lastTap) < SECOND_TAP_PX
      dragArmed = mode() === 'touchpad' && !dragLock() && isSecond
      if (mode() === 'direct') {
        const at = view.toRemote(event)
        if (!at) return
        view.pointer = at
        if (view.canControl()) startLongPress(() => at)
      } else if (mode() === 'touchpad' && view.canControl() && !dragLock()) startLongPress(() => view.pointer)
    },
    move(event: PointerEvent) {
      const touch = touches.get(event.pointerId)
      if (!touch) return
      const step = { x: event.clientX - touch.x, y: event.clientY - touch.y }
      touch.x = event.clientX
      touch.y = event.clientY
      if (touches.size === 2 && two) return moveTwo()
      if (touches.size !== 1 || two) return
      if (distance(touch, start(touch)) > TAP_TRAVEL_PX) {
        moved = true
        clearTimeout(longPress)
      }
      MOVES[mode()](touch, step)
    },
    up(event: PointerEvent, cancelled: boolean) {
      const touch = touches.get(event.pointerId)
      touches.delete(event.pointerId)
      clearTimeout(longPress)
      if (two) {
        // A third finger left: the two that stay begin where they are now.
        if (touches.size === 2) two = { ...two, distance: distance(...pair()), middle: middleOf(pair()) }
        if (touches.size > 0) return
        const isTap = !cancelled && !two.moved && now() - two.at < TWO_FINGER_TAP_MS
        two = undefined
        if (isTap && view.canControl() && mode() !== 'pan') view.click(true)
      } else if (leftHeld) releaseLeft()
      else if (!cancelled && touch && !longFired && !moved && now() - touch.at < TAP_MS) tap(touch)
    },
    stop: () => clearTimeout(longPress),
  }
}
