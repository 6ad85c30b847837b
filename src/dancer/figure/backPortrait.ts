/*
 * Paints a portrait once into an offscreen canvas, then lays it on the head in upright strips for
 * each picture. The strips are squeezed and shifted as if the portrait were glued to an upright
 * cylinder that turns with the figure. `wrapPortrait` leaves the pen's opacity changed and does
 * not cut at the head's rim, so its caller has to clip, save and restore.
 */
import type { Facing } from '@/dancer/figure/limbs'
import { clampUnit, cubicStep } from '@/dancer/moves/easing'
import { robotHead } from '@/look/robot/robotShape'
import type { Pen } from '@/look/canvas/shapes'

/** Nobody's likeness: a gentleman from an old engraving, 44 units wide and 60 high. */
const DANCER_BACK_SPRITE = {
  silhouette:
    'M4 60C5 51 12 48 17 46L17 41C11 37 9 30 9.5 22C8 10 14 3 23 3C33 3 38 10 36.5 21C37 30 34 37 29 41L29 46C35 48 41 51 42 60Z',
  shade: [
    'M9.5 24C6.5 13 11 5 18 3.5C28 0 39 5 37 19C37 22 36.5 24 35.5 26C35 21 34 18 32 15.5C26 17 19 15 16 11.5C14 15 11 17 9.5 24Z',
    'M13 20.2C15 17.8 18 17.9 20.3 19.6L20 21C17.8 19.8 15.3 19.8 13.4 21.4Z',
    'M25 19.4C27.5 17.6 30.6 17.9 32.6 20L32.2 21.3C30 19.8 27.6 19.8 25.4 20.9Z',
    'M15.4 23.6a1.7 1.5 0 1 0 3.4 0a1.7 1.5 0 1 0-3.4 0M27 23.6a1.7 1.5 0 1 0 3.4 0a1.7 1.5 0 1 0-3.4 0',
    'M22 31C19 28.8 14.5 30 12 33C9.6 35.6 6 35.2 4.6 31.8C4 36.8 8 40 12.6 39C16.6 38.2 19.6 35.6 22 35C24.4 35.6 27.6 38.2 31.6 39C36.2 40 40.4 36.8 39.6 31.8C38.4 35.2 34.6 35.6 32.2 33C29.6 30 25 28.8 22 31Z',
    'M20 41.5C21.3 40.6 23.2 40.6 24.4 41.5L22.2 45Z',
    'M14 47L22.4 52L31 47L33 52L22.4 56L11.5 52Z',
  ].join(''),
  lines:
    'M36.4 22C39 21 39.4 26 36.2 28M21.6 21.5C20.8 25 19.6 27.6 20.4 28.6C21.4 29.4 23 29.2 24 28.6M14.8 26.2C16.4 27 18 27 19.4 26M26.4 26C28 27 29.6 27 31 26.2',
  highlights:
    'M13 12C17 5.5 26 3.6 33 7M16 10C21 6 29 6.6 34.4 12M20 13.4C25 11 31 12 35 17M8 36.6C12 38 16 35.6 20 33M24.4 33C28.6 35.6 32.4 38 36.4 36.6',
}

/**
 * Pixels for each unit of the drawing: the picture is 176 by 240.
 */
const DETAIL = 4

/** In one colour, ready to be wrapped round a head. */
export function drawBackPortrait(ink: string): OffscreenCanvas | undefined {
  const picture = new OffscreenCanvas(44 * DETAIL, 60 * DETAIL)
  const pen = picture.getContext('2d')
  if (!pen) return undefined
  pen.scale(DETAIL, DETAIL)
  pen.fillStyle = pen.strokeStyle = ink
  pen.lineCap = 'round'
  pen.lineWidth = 1.05
  const { silhouette, shade, lines, highlights } = DANCER_BACK_SPRITE
  pen.globalAlpha = 0.16
  pen.fill(new Path2D(silhouette))
  pen.globalAlpha = 0.88
  pen.fill(new Path2D(shade))
  pen.globalAlpha = 0.82
  pen.stroke(new Path2D(lines))
  pen.globalAlpha = 0.46
  // Takes paint away instead of adding any: each highlight removes 46 % of the opacity beneath it,
  // so it must come after the fills and lines.
  pen.globalCompositeOperation = 'destination-out'
  pen.stroke(new Path2D(highlights))
  return picture
}

const SLICES = 16
const WRAP = 0.83

/** Lays the picture round the back of the head. It rises into place as the back comes into view. */
export function wrapPortrait(pen: Pen, picture: OffscreenCanvas, { front, side }: Facing, opacity: number): void {
  const { x: centre, y: middle, radius } = robotHead
  const away = -front
  // The rise begins when `away` passes 0.28 and is complete at 0.9.
  const shown = cubicStep((away - 0.28) / 0.62)
  const height = radius * 1.86
  // At the start the picture hangs 84 units too low, which is why it can still lie wholly below
  // the head.
  const top = middle - height / 2 + 5 + 84 * (1 - shown)
  if (shown === 0 || top >= middle + radius) return
  // Where a place on the cylinder appears from the front. Seen squarely from behind, angle 0 falls
  // on the centre and 0.83 about 0.66 radii beside it.
  const edge = (angle: number) => centre + radius * 0.9 * (away * Math.sin(angle) - side * Math.cos(angle))
  const part = picture.width / SLICES
  for (let slice = 0; slice < SLICES; slice++) {
    const [from, to] = [slice, slice + 1].map((j) => ((2 * j) / SLICES - 1) * WRAP) as [number, number]
    const width = edge(to) - edge(from)
    // A strip whose edges have swapped places is on the far side.
    if (width <= 0) continue
    const cos = (Math.cos(from) + Math.cos(to)) / 2
    const sin = (Math.sin(from) + Math.sin(to)) / 2
    // Strips that face the viewer are the strongest, 0.9 of the opacity; those at the edge sink
    // towards 0.66.
    pen.globalAlpha = opacity * (0.66 + 0.24 * clampUnit(away * cos + side * sin))
    // Outer strips sit lower and are a little shorter, which bends the picture. The extra 0.04
    // lets neighbours overlap, so that no gaps show between them.
    pen.drawImage(
      picture,
      slice * part,
      0,
      part,
      picture.height,
      edge(from),
      top + 8 * (1 - cos),
      width + 0.04,
      height * (0.91 + 0.09 * cos),
    )
  }
}
