import { sendDeskWheel } from '@/link/desk/sendInput'
import type { Point } from '@/link/view/geometry'
import type { StageView } from '@/link/view/stageView'

/** The codes of the secondary and the auxiliary button; every other one counts as the left. */
const PRESSED: Record<number, number> = { 1: 5, 2: 3 }

/** The same buttons in the mask of those that are down. */
const MASK: Record<number, number> = { 1: 4, 2: 2 }

const WHEEL_SCALE = 1.2
const ZOOM_STEP = 1.15

/** Mouse and pen: the pointer over there is where it is here. */
export function mouseInput(view: StageView) {
  /** On the picture: a release beside it happens here. */
  let last: Point | undefined
  return {
    down(event: PointerEvent) {
      const at = view.toRemote(event)
      if (!at) return
      last = view.pointer = at
      view.focus()
      ;(event.currentTarget as HTMLElement).setPointerCapture(event.pointerId)
      view.button(PRESSED[event.button] ?? 1, at)
    },
    move(event: PointerEvent) {
      const at = view.toRemote(event)
      if (at) view.movePointer((last = at))
      // A second button comes and goes as a move.
      if (event.button < 0 || !last) return
      const isDown = (event.buttons & (MASK[event.button] ?? 1)) !== 0
      view.button((PRESSED[event.button] ?? 1) + (isDown ? 0 : 1), at ?? last)
    },
    up(event: PointerEvent) {
      const at = view.toRemote(event) ?? last
      if (at) view.button((PRESSED[event.button] ?? 1) + 1, at)
    },
  }
}

/** Turns the wheel over there; with Ctrl, as a touchpad's pinch does too, it zooms the picture here. */
export function onStageWheel(view: StageView, event: WheelEvent): void {
  event.preventDefault()
  if (!view.isViewer()) return
  const { deltaX, deltaY } = event
  if (event.ctrlKey) {
    const { zoom } = view.transform
    return view.zoomTo(deltaY < 0 ? zoom * ZOOM_STEP : zoom / ZOOM_STEP, view.toStage(event))
  }
  if (!view.canControl()) return
  const { x, y } = view.toRemote(event) ?? view.pointer
  sendDeskWheel(x, y, Math.round(deltaX * WHEEL_SCALE), Math.round(-deltaY * WHEEL_SCALE))
}
