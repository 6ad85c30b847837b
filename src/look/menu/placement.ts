/** Nothing that floats comes closer to the window's edge than this, in px. */
export const WINDOW_MARGIN = 8
export const MENU_WIDTH = 260

export interface Size {
  width: number
  height: number
}

/** The top left corner for a floating box that should start at a point, moved so that the window holds it. */
export function keepInWindow(x: number, y: number, box: Size, window: Size): { left: number; top: number } {
  return {
    left: Math.max(WINDOW_MARGIN, Math.min(x, window.width - box.width - WINDOW_MARGIN)),
    top: Math.max(WINDOW_MARGIN, Math.min(y, window.height - box.height - WINDOW_MARGIN)),
  }
}

/** With larger letters it is wider: an item that has two lines would be higher than reckoned. */
export function menuWidth(window: Size): number {
  const letters = Number.parseFloat(getComputedStyle(document.documentElement).fontSize) || 16
  return Math.min((MENU_WIDTH * letters) / 16, window.width - 2 * WINDOW_MARGIN)
}

/** Reckoned, not measured: the menu stands in its place from its first frame on. Longer content scrolls. */
export function menuHeight(content: { items: number; header: boolean; separator: boolean }, window: Size): number {
  const full = content.items * 36 + 16 + (content.header ? 52 : 0) + (content.separator ? 9 : 0)
  return Math.min(full, window.height * 0.62)
}
