export interface Box {
  left: number
  top: number
  width: number
  height: number
}

/** Where a picture lies in its element, which shows it whole. */
export function fitContentRect(box: Box, width: number, height: number): Box {
  if (!(width > 0 && height > 0 && box.width > 0 && box.height > 0)) return box
  const scale = Math.min(box.width / width, box.height / height)
  return {
    left: box.left + (box.width - width * scale) / 2,
    top: box.top + (box.height - height * scale) / 2,
    width: width * scale,
    height: height * scale,
  }
}

/** A place of the picture, each way from 0 to 1; null beside it. */
export function normalizedPoint(box: Box, x: number, y: number): { x: number; y: number } | null {
  if (!(box.width > 0 && box.height > 0)) return null
  const place = { x: (x - box.left) / box.width, y: (y - box.top) / box.height }
  return Math.min(place.x, place.y) >= 0 && Math.max(place.x, place.y) <= 1 ? place : null
}
