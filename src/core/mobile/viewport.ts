import { parseJson, recordOf } from '@/core/json'

/** The part of the page that the on-screen keyboard leaves, in pixels. */
export interface Viewport {
  height: number
  top: number
  keyboardOpen: boolean
  keyboardHeight: number
}

/** What the Android app reports of its window. */
export interface AndroidViewport {
  width: number
  height: number
  visibleHeight: number
  imeHeight: number
  imeVisible: boolean
}

interface PageState {
  width: number
  height: number
  /** A text field has the focus. */
  editing: boolean
  android?: AndroidViewport
  visual?: { height: number; offsetTop: number; scale: number } | null
}

/** A browser bar takes less than this, a keyboard more. */
const MIN_KEYBOARD_HEIGHT = 80

/** A report from the app; none when anything is missing or wrong in it. */
export function readAndroidViewport(report: unknown): AndroidViewport | undefined {
  const { width, height, visibleHeight, imeHeight, imeVisible } = recordOf(
    typeof report === 'string' ? parseJson(report) : report,
  )
  if (typeof width !== 'number' || typeof height !== 'number' || typeof visibleHeight !== 'number') return undefined
  if (typeof imeHeight !== 'number' || typeof imeVisible !== 'boolean') return undefined
  return { width, height, visibleHeight, imeHeight, imeVisible }
}

/** Reports come late while the window turns: one that doesn't fit the page counts as none. */
function fitsPage({ width, height, visibleHeight, imeHeight }: AndroidViewport, pageWidth: number): boolean {
  if (width <= 0 || Math.abs(width - pageWidth) > 3) return false
  return height > 0 && visibleHeight > 0 && visibleHeight <= height + 1 && imeHeight >= 0 && Number.isFinite(imeHeight)
}

/** None while the page is zoomed: its sizes then say nothing about the keyboard. */
export function computeViewport({ width, height, editing, android, visual }: PageState): Viewport | undefined {
  if (width <= 0 || height <= 0) return undefined
  if (visual && !(visual.scale > 0 && Math.abs(visual.scale - 1) <= 0.01)) return undefined
  if (android && fitsPage(android, width)) {
    const { imeVisible, visibleHeight, imeHeight } = android
    return {
      height: Math.round(imeVisible ? visibleHeight : android.height),
      top: 0,
      keyboardOpen: imeVisible,
      keyboardHeight: imeVisible ? Math.round(imeHeight) : 0,
    }
  }
  if (!visual?.height) return { height: Math.round(height), top: 0, keyboardOpen: false, keyboardHeight: 0 }
  const top = Math.max(0, visual.offsetTop)
  const gap = Math.max(0, height - visual.height - top)
  const keyboardOpen = editing && gap > MIN_KEYBOARD_HEIGHT
  return {
    height: Math.round(visual.height),
    top: Math.round(top),
    keyboardOpen,
    keyboardHeight: keyboardOpen ? Math.round(gap) : 0,
  }
}
