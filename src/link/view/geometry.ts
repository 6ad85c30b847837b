/** How the user has zoomed and moved the picture on his own screen: moved by the pan, then scaled about the corner. */
export interface LinkViewTransform {
  zoom: number
  panX: number
  panY: number
}

export interface Point {
  x: number
  y: number
}

/** The stage on the screen and the picture it shows, in pixels. */
export interface StageSizes {
  width: number
  height: number
  videoWidth: number
  videoHeight: number
}

const LINK_VIEW_MIN_ZOOM = 1
const LINK_VIEW_MAX_ZOOM = 4
/** Below this the picture is back in its place. */
const SNAP = 1.001
export const LINK_VIEW_IDENTITY: LinkViewTransform = { zoom: 1, panX: 0, panY: 0 }

const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value))
const finiteOr = (value: number, otherwise: number) => (Number.isFinite(value) ? value : otherwise)

/** Where the whole picture lies in the stage, with bars on two sides. */
export function fitVideoRect(sizes: StageSizes): { x: number; y: number; w: number; h: number } | null {
  const { width, height, videoWidth, videoHeight } = sizes
  if (Math.min(width, height, videoWidth, videoHeight) < 2) return null
  const scale = Math.min(width / videoWidth, height / videoHeight)
  const w = videoWidth * scale
  const h = videoHeight * scale
  return { x: (width - w) / 2, y: (height - h) / 2, w, h }
}

/** On one axis: a picture larger than the stage never shows what is beside it, a smaller one stays in the middle. */
function clampPan(pan: number, zoom: number, stage: number, start: number, length: number): number {
  if (length * zoom <= stage) return (stage - length * zoom) / 2 - start * zoom
  return clamp(finiteOr(pan, 0), stage - (start + length) * zoom, 0 - start * zoom)
}

export function clampZoomPan({ zoom: wanted, panX, panY }: LinkViewTransform, sizes: StageSizes): LinkViewTransform {
  const zoom = clamp(finiteOr(wanted, 1), LINK_VIEW_MIN_ZOOM, LINK_VIEW_MAX_ZOOM)
  if (zoom <= SNAP) return LINK_VIEW_IDENTITY
  const fit = fitVideoRect(sizes)
  if (!fit) return { zoom, panX: 0, panY: 0 }
  return {
    zoom,
    panX: clampPan(panX, zoom, sizes.width, fit.x, fit.w),
    panY: clampPan(panY, zoom, sizes.height, fit.y, fit.h),
  }
}

/** Zooms so that what lies under the anchor stays there. */
export function zoomViewAt(view: LinkViewTransform, zoom: number, anchor: Point, sizes: StageSizes): LinkViewTransform {
  const next = clamp(zoom, LINK_VIEW_MIN_ZOOM, LINK_VIEW_MAX_ZOOM)
  if (next <= SNAP) return LINK_VIEW_IDENTITY
  const panX = anchor.x - ((anchor.x - view.panX) / view.zoom) * next
  const panY = anchor.y - ((anchor.y - view.panY) / view.zoom) * next
  return clampZoomPan({ zoom: next, panX, panY }, sizes)
}

/** From a point of the stage to parts of the other screen; null beside the picture. */
export function stageToRemotePoint(at: Point, sizes: StageSizes, view: LinkViewTransform): Point | null {
  const fit = fitVideoRect(sizes)
  if (!fit || !Number.isFinite(view.zoom) || view.zoom <= 0) return null
  const x = ((at.x - view.panX) / view.zoom - fit.x) / fit.w
  const y = ((at.y - view.panY) / view.zoom - fit.y) / fit.h
  return x >= 0 && x <= 1 && y >= 0 && y <= 1 ? { x, y } : null
}

export function remoteToStagePoint({ x, y }: Point, sizes: StageSizes, view: LinkViewTransform): Point | null {
  const fit = fitVideoRect(sizes)
  if (!fit) return null
  return { x: view.panX + (fit.x + x * fit.w) * view.zoom, y: view.panY + (fit.y + y * fit.h) * view.zoom }
}

/** How far a pointer near one end of the stage pushes the picture. */
const push = (at: number, length: number, margin: number) =>
  at < margin ? margin - at : at > length - margin ? length - margin - at : 0

/** Keeps the other computer's pointer in view; the same transform when it is. */
export function followRemotePointer(view: LinkViewTransform, pointer: Point, sizes: StageSizes): LinkViewTransform {
  const at = view.zoom > 1.02 ? remoteToStagePoint(pointer, sizes, view) : null
  if (!at) return view
  const margin = Math.min(48, 0.14 * Math.min(sizes.width, sizes.height))
  const right = push(at.x, sizes.width, margin)
  const down = push(at.y, sizes.height, margin)
  if (right === 0 && down === 0) return view
  return clampZoomPan({ ...view, panX: view.panX + right, panY: view.panY + down }, sizes)
}

/** A stroke on the touchpad: the faster, the further; slower where the picture is zoomed. */
export function touchpadPointerMove(
  pointer: Point,
  step: Point,
  stepMs: number,
  sizes: StageSizes,
  zoom: number,
  baseGain = 1.25,
): Point {
  const fit = fitVideoRect(sizes)
  if (!fit) return pointer
  const speed = Math.hypot(step.x, step.y) / clamp(stepMs, 8, 80)
  const gain = (baseGain * (0.9 + Math.min(1.8, speed * 1.15))) / Math.sqrt(Math.max(1, zoom))
  const moved = (from: number, by: number, length: number) => {
    const to = from + (by * gain) / length
    return Number.isFinite(to) ? clamp(to, 0, 1) : from
  }
  return { x: moved(pointer.x, step.x, fit.w), y: moved(pointer.y, step.y, fit.h) }
}

/** The content follows the fingers. */
export const fingerScrollToWheel = (dx: number, dy: number): { dx: number; dy: number } => ({
  dx: Math.round(-dx * 2.4),
  dy: Math.round(dy * 2.4),
})
