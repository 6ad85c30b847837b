import { expect, test } from 'vitest'
import {
  clampZoomPan,
  fingerScrollToWheel,
  fitVideoRect,
  followRemotePointer,
  LINK_VIEW_IDENTITY,
  remoteToStagePoint,
  stageToRemotePoint,
  touchpadPointerMove,
  zoomViewAt,
} from '@/link/view/geometry'

const sizes = { width: 800, height: 600, videoWidth: 1920, videoHeight: 1080 }
const middle = { x: 400, y: 300 }

test('the picture lies in the middle, and points on it are points over there', () => {
  expect(fitVideoRect(sizes)).toEqual({ x: 0, y: 75, w: 800, h: 450 })
  expect(fitVideoRect({ ...sizes, height: 1 })).toBe(null)
  expect(stageToRemotePoint(middle, sizes, LINK_VIEW_IDENTITY)).toEqual({ x: 0.5, y: 0.5 })
  expect(stageToRemotePoint({ x: 400, y: 40 }, sizes, LINK_VIEW_IDENTITY)).toBe(null)
})

test('zooming keeps what is under the finger, and never shows what is beside the picture', () => {
  const twice = zoomViewAt(LINK_VIEW_IDENTITY, 2, middle, sizes)
  expect(twice).toEqual({ zoom: 2, panX: -400, panY: -300 })
  expect(stageToRemotePoint(middle, sizes, twice)).toEqual({ x: 0.5, y: 0.5 })
  expect(remoteToStagePoint({ x: 0.5, y: 0.5 }, sizes, twice)).toEqual(middle)
  expect(zoomViewAt(LINK_VIEW_IDENTITY, 2, { x: 0, y: 0 }, sizes)).toEqual({ zoom: 2, panX: 0, panY: -150 })
  expect(zoomViewAt(twice, 9, middle, sizes).zoom).toBe(4)
  expect(zoomViewAt(twice, 1.001, middle, sizes)).toBe(LINK_VIEW_IDENTITY)
  const lost = clampZoomPan({ zoom: 2, panX: 5000, panY: Number.NaN }, sizes)
  expect(lost).toEqual({ zoom: 2, panX: 0, panY: -150 })
  const low = { ...sizes, videoHeight: 200 } // stays lower than the stage
  expect(clampZoomPan({ zoom: 2, panX: 0, panY: 99 }, low).panY).toBeCloseTo(-300)
})

test('the touchpad moves the pointer by the speed of the finger', () => {
  const from = { x: 0.5, y: 0.5 }
  const moved = (step: number, ms: number, zoom = 1) =>
    touchpadPointerMove(from, { x: step, y: 0 }, ms, sizes, zoom).x - from.x
  expect(moved(10, 16)).toBeCloseTo(0.0252929688)
  expect(moved(10, 100)).toBeCloseTo(0.0163085938)
  expect(moved(40, 8, 4)).toBeCloseTo(0.084375)
  expect(moved(99_999, 8)).toBe(0.5)
})

test('a zoomed picture follows the pointer', () => {
  const view = { zoom: 2, panX: -400, panY: -300 }
  expect(followRemotePointer(view, { x: 0.5, y: 0.5 }, sizes)).toBe(view)
  expect(followRemotePointer(LINK_VIEW_IDENTITY, { x: 0, y: 0 }, sizes)).toBe(LINK_VIEW_IDENTITY)
  expect(followRemotePointer(view, { x: 0.25, y: 0.5 }, sizes)).toEqual({ ...view, panX: -352 })
})

test('the content follows the fingers', () => {
  expect(fingerScrollToWheel(10, 10)).toEqual({ dx: -24, dy: 24 })
})
