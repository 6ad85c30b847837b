/*
 * Paints the light around the dancers: two swinging beams, a glow and a ring on the floor, and a
 * haze over the lowest quarter of the picture. Nothing is remembered between calls, so what is
 * painted follows from palette, size, beat and energy alone. One pulse curve, highest at whole
 * beats, drives beams, glow and ring, which therefore brighten together. Glow and ring also share
 * a helper that moves the pen to the floor and flattens what they draw.
 */
import { channels, type Rgb } from '@/core/theme/colour'
import type { DancePalette } from '@/dancer/figure/figureColors'
import type { Pen } from '@/look/canvas/shapes'

const ink = (colour: Rgb, opacity: number) => `rgba(${channels(colour)}, ${opacity})`

/** Strongest on the beat. */
const beatPulse = (beat: number): number => (0.5 + 0.5 * Math.cos(2 * Math.PI * beat)) ** 2

/** Two beams from above that swing over eight beats. */
export function drawLightBeams(
  pen: Pen,
  { gold, goldLight }: DancePalette,
  [width, height]: readonly [number, number],
  beat: number,
  energy: number,
): void {
  // At full energy this runs from 0.11 midway between beats to 0.165 on the beat; without energy
  // it rests at 0.065.
  const light = 0.065 + (0.045 + 0.055 * beatPulse(beat)) * energy
  const length = 1.15 * height
  const spread = length * Math.tan(0.17)
  pen.save()
  pen.globalCompositeOperation = 'lighter'
  for (const [b, x, colour] of [
    [0, 0.38 * width, gold],
    [1, 0.86 * width, goldLight],
  ] as const) {
    pen.save()
    pen.translate(x, -10)
    // The sine comes round after eight beats, and `2 * b` sets the second beam 2 radians apart, so
    // they do not swing in step. At full energy a beam swings 0.28 to either side of its lean of
    // 0.25, without energy 0.112.
    pen.rotate(Math.sin((Math.PI * beat) / 4 + 2 * b) * 0.28 * (0.4 + 0.6 * energy) + (b === 0 ? 0.25 : -0.25))
    const fade = pen.createLinearGradient(0, 0, 0, length)
    fade.addColorStop(0, ink(colour, light))
    fade.addColorStop(1, ink(colour, 0))
    pen.fillStyle = fade
    pen.beginPath()
    pen.moveTo(-4, 0)
    pen.lineTo(4, 0)
    pen.lineTo(4 + spread, length)
    pen.lineTo(-4 - spread, length)
    pen.fill()
    pen.restore()
  }
  pen.restore()
}

/** Lies on the floor, as everything drawn by `draw`. */
function onFloor(pen: Pen, [width, height]: readonly [number, number], draw: (radius: number) => void): void {
  pen.save()
  pen.translate(0.6 * width, 0.94 * height)
  pen.scale(1, 0.2)
  draw(Math.min(0.38 * width, 0.46 * height))
  pen.restore()
}

export function drawFloorGlow(
  pen: Pen,
  { gold }: DancePalette,
  size: readonly [number, number],
  beat: number,
  energy: number,
): void {
  onFloor(pen, size, (radius) => {
    const glow = pen.createRadialGradient(0, 0, 0, 0, 0, radius)
    glow.addColorStop(0, ink(gold, 0.12 + 0.1 * energy * beatPulse(beat)))
    glow.addColorStop(1, ink(gold, 0))
    pen.fillStyle = glow
    pen.fillRect(-radius, -radius, 2 * radius, 2 * radius)
  })
}

/** The only sharp line of the backdrop: it shows the beat. */
export function drawFloorRing(
  pen: Pen,
  { goldLight }: DancePalette,
  size: readonly [number, number],
  beat: number,
  energy: number,
): void {
  // Widens and brightens the ring at once: at full energy its radius goes from 0.69 of the room to
  // 0.81 on the beat.
  const force = energy * beatPulse(beat)
  onFloor(pen, size, (radius) => {
    pen.beginPath()
    pen.arc(0, 0, radius * (0.69 + 0.12 * force), 0, 2 * Math.PI)
    pen.strokeStyle = ink(goldLight, 0.1 + 0.19 * force)
    pen.lineWidth = 3.5
    pen.stroke()
  })
}

/** Takes the feet of the figures into the light of the floor. */
export function drawFloorHaze(pen: Pen, { gold }: DancePalette, [width, height]: readonly [number, number]): void {
  const haze = pen.createLinearGradient(0, 0.75 * height, 0, height)
  haze.addColorStop(0, ink(gold, 0))
  haze.addColorStop(1, ink(gold, 0.6 * 0.12))
  pen.fillStyle = haze
  pen.fillRect(0, 0.75 * height, width, 0.25 * height)
}
