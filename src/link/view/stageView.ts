import { observableStore } from '@/core/observableStore'
import { getDeskState } from '@/link/desk/deskState'
import { canControlDesk, sendDeskPointer } from '@/link/desk/sendInput'
import { type LinkControlMode, storeLinkControlMode } from '@/link/view/controlMode'
import {
  clampZoomPan,
  LINK_VIEW_IDENTITY,
  type LinkViewTransform,
  type Point,
  remoteToStagePoint,
  type StageSizes,
  stageToRemotePoint,
  zoomViewAt,
} from '@/link/view/geometry'

/** Marks where a click landed. */
interface TapRing extends Point {
  id: number
  right: boolean
}

/** What React draws of the stage. Everything that changes with each move stays out of it. */
interface StageShown {
  mode: LinkControlMode
  zoom: number
  /** The left button is held over there until the user lets it go. */
  dragLock: boolean
  ring: TapRing | null
}

const RING_MS = 320
const VIBRATION_MS = 18

/** The picture of the other computer on one screen, and the pointer over there. */
export class StageView {
  readonly shown
  transform: LinkViewTransform = LINK_VIEW_IDENTITY
  /** In parts of the other screen. */
  pointer: Point = { x: 0.5, y: 0.5 }
  private stage: HTMLElement | null = null
  private picture: HTMLElement | null = null
  private video = { videoWidth: 1920, videoHeight: 1080 }
  private move: Point | undefined
  private frame: number | undefined
  private rings = 0
  private ringTimer: ReturnType<typeof setTimeout> | undefined
  /** The buttons that are down over there, by their press codes. */
  private readonly down = new Set<number>()

  constructor(mode: LinkControlMode) {
    this.shown = observableStore<StageShown>(() => ({ mode, zoom: 1, dragLock: false, ring: null }))
  }

  /** The stage and, inside it, what moves with the transform. */
  attach(stage: HTMLElement, picture: HTMLElement): void {
    this.stage = stage
    this.picture = picture
  }

  /** From now on keys go to the other computer. */
  focus(): void {
    this.stage?.focus({ preventScroll: true })
  }

  /** The window that shows the stage: the program's own, or one beside it. */
  get window(): Window {
    return this.stage?.ownerDocument.defaultView ?? window
  }

  get sizes(): StageSizes {
    return { width: this.stage?.clientWidth ?? 0, height: this.stage?.clientHeight ?? 0, ...this.video }
  }

  isViewer = (): boolean => this.stage !== null && getDeskState().role === 'watch'
  canControl = canControlDesk

  /** The picture's own size, once it is known. */
  setVideoSize(videoWidth: number, videoHeight: number): void {
    if (videoWidth > 1 && videoHeight > 1) this.video = { videoWidth, videoHeight }
    this.setTransform(clampZoomPan(this.transform, this.sizes))
  }

  /** From a point of the window. */
  toStage({ clientX, clientY }: { clientX: number; clientY: number }): Point {
    const { left, top } = this.stage!.getBoundingClientRect()
    return { x: clientX - left, y: clientY - top }
  }

  toRemote(event: { clientX: number; clientY: number }): Point | null {
    return stageToRemotePoint(this.toStage(event), this.sizes, this.transform)
  }

  setTransform(transform: LinkViewTransform): void {
    if (transform === this.transform) return
    this.transform = transform
    this.shown.setState({ zoom: transform.zoom })
    this.draw()
  }

  panBy(x: number, y: number): void {
    const { panX, panY, zoom } = this.transform
    this.setTransform(clampZoomPan({ zoom, panX: panX + x, panY: panY + y }, this.sizes))
  }

  zoomTo(zoom: number, anchor: Point): void {
    this.setTransform(zoomViewAt(this.transform, zoom, anchor, this.sizes))
  }

  resetZoom = (): void => this.setTransform(LINK_VIEW_IDENTITY)

  /** Closer to the pointer, or back. */
  toggleZoom = (): void => {
    if (!this.stage) return
    if (this.transform.zoom > 1.05) return this.resetZoom()
    const { width, height } = this.sizes
    this.zoomTo(2.2, remoteToStagePoint(this.pointer, this.sizes, this.transform) ?? { x: width / 2, y: height / 2 })
  }

  /** Sends at most one move a frame, always the latest. */
  movePointer(to: Point): void {
    this.pointer = to
    if (!this.canControl()) return
    this.move = to
    this.draw()
  }

  private draw(): void {
    this.frame ??= this.window.requestAnimationFrame(() => {
      this.frame = undefined
      const { panX, panY, zoom } = this.transform
      if (this.picture) this.picture.style.transform = `translate(${panX}px, ${panY}px) scale(${zoom})`
      this.sendMove()
    })
  }

  private sendMove(): void {
    if (this.move) sendDeskPointer(this.move.x, this.move.y, 0)
    this.move = undefined
  }

  /** A press or release, by the code that it has in the channel. */
  button(code: number, at: Point = this.pointer): void {
    this.sendMove() // what happened before stays before
    if (code % 2 === 1) this.down.add(code)
    else this.down.delete(code - 1)
    if (code === 2 && this.shown.getState().dragLock) this.shown.setState({ dragLock: false })
    sendDeskPointer(at.x, at.y, code)
  }

  click(right: boolean, at: Point = this.pointer): void {
    this.button(right ? 3 : 1, at)
    this.button(right ? 4 : 2, at)
    const point = remoteToStagePoint(at, this.sizes, this.transform)
    if (point) this.showRing(point, right)
    if (right && 'vibrate' in navigator) navigator.vibrate(VIBRATION_MS)
  }

  private showRing(at: Point, right: boolean): void {
    this.shown.setState({ ring: { ...at, id: ++this.rings, right } })
    clearTimeout(this.ringTimer)
    this.ringTimer = setTimeout(() => this.shown.setState({ ring: null }), RING_MS)
  }

  /** Holds the left button over there, or lets it go. */
  toggleDragLock = (): void => {
    const { dragLock, mode } = this.shown.getState()
    if (dragLock) return this.releaseDragLock()
    if (!this.canControl()) return
    if (mode === 'pan') this.setMode('touchpad')
    this.button(1)
    this.shown.setState({ dragLock: true })
  }

  releaseDragLock(): void {
    if (this.shown.getState().dragLock) this.button(2)
  }

  setMode = (mode: LinkControlMode): void => {
    this.releaseDragLock()
    this.shown.setState({ mode })
    storeLinkControlMode(mode)
  }

  /** The other computer takes no input any more, and has let everything go by itself. */
  forgetPressed(): void {
    this.down.clear()
    this.shown.setState({ dragLock: false })
  }

  letGo(): void {
    for (const code of this.down) this.button(code + 1)
  }

  /** The view goes away. */
  detach(): void {
    this.letGo()
    if (this.frame !== undefined) this.window.cancelAnimationFrame(this.frame)
    this.frame = undefined
    clearTimeout(this.ringTimer)
    this.stage = this.picture = null
  }
}
