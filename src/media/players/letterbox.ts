import { canReadCanvas } from '@/look/canvas/canReadCanvas'

/*
 * Cameras often deliver frames with dark bars at the sides. Inside a round mask they would show as crescents, so the
 * picture without them has to be found.
 */

export interface Rect {
  x: number
  y: number
  w: number
  h: number
}

interface LetterboxResult {
  /** The picture without its dark borders, in video pixels; null when there is nothing to cut. */
  rect: Rect | null
  /** The frame is too dark to judge: another one must be looked at. */
  warmup: boolean
}

const SAMPLE_WIDTH = 160
const DARK_FRAME = 10
const NOTHING: LetterboxResult = { rect: null, warmup: false }

const mean = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0) / Math.max(1, values.length)

/** How many of the first lines are dark, and of the last, each at most 45 percent. */
function darkBorders(lines: readonly number[]): [first: number, last: number] {
  const middle = lines.slice(Math.floor(lines.length * 0.4), Math.ceil(lines.length * 0.6))
  const threshold = Math.max(22, 0.22 * mean(middle))
  const count = (ordered: readonly number[]) => {
    let dark = 0
    while (dark < ordered.length * 0.45 && ordered[dark]! < threshold) dark++
    return dark
  }
  return [count(lines), count(lines.toReversed())]
}

/** Finds the borders in the pixels of a frame, four bytes each. */
export function findPicture(
  pixels: ArrayLike<number>,
  sample: { width: number; height: number },
  video: { width: number; height: number },
): LetterboxResult {
  const { width, height } = sample
  const rows = Array<number>(height).fill(0)
  const columns = Array<number>(width).fill(0)
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) {
      const at = (y * width + x) * 4
      const luma = 0.299 * pixels[at]! + 0.587 * pixels[at + 1]! + 0.114 * pixels[at + 2]!
      rows[y]! += luma / width
      columns[x]! += luma / height
    }
  if (mean(rows) < DARK_FRAME) return { rect: null, warmup: true }

  const [top, bottom] = darkBorders(rows)
  const [left, right] = darkBorders(columns)
  if (Math.max(top, bottom) <= height * 0.03 && Math.max(left, right) <= width * 0.03) return NOTHING
  const [stretchX, stretchY] = [video.width / width, video.height / height]
  const rect = {
    x: Math.round(left * stretchX),
    y: Math.round(top * stretchY),
    w: Math.round((width - left - right) * stretchX),
    h: Math.round((height - top - bottom) * stretchY),
  }
  // Less than half left is a dark picture, not one with borders.
  return rect.w < video.width / 2 || rect.h < video.height / 2 ? NOTHING : { rect, warmup: false }
}

/** Looks at the frame that the video shows now. */
export function detectLetterbox(element: HTMLVideoElement): LetterboxResult {
  const video = { width: element.videoWidth, height: element.videoHeight }
  if (!video.width || !video.height || element.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) return NOTHING
  if (!canReadCanvas()) return NOTHING
  const sample = {
    width: SAMPLE_WIDTH,
    height: Math.max(1, Math.round((video.height / video.width) * SAMPLE_WIDTH)),
  }
  try {
    const canvas = new OffscreenCanvas(sample.width, sample.height)
    const context = canvas.getContext('2d', { willReadFrequently: true })
    if (!context) return NOTHING
    context.drawImage(element, 0, 0, sample.width, sample.height)
    return findPicture(context.getImageData(0, 0, sample.width, sample.height).data, sample, video)
  } catch {
    return NOTHING
  }
}
