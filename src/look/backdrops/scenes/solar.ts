import { strokeEllipse } from '@/look/backdrops/scenes/ellipses'
import type { SceneView } from '@/look/backdrops/scenes/scene'
import { fillDisc, fillShadedBall, type Pen } from '@/look/canvas/shapes'

/** Orbit and size in sizes of the scene, from the Sun outward. */
const SOLAR_PLANETS = [
  { name: 'Mercury', orbit: 0.16, size: 0.018, speed: 0.75, colour: '#b3a5a3' },
  { name: 'Venus', orbit: 0.24, size: 0.028, speed: 0.61, colour: '#d8af74' },
  { name: 'Earth', orbit: 0.33, size: 0.03, speed: 0.46, colour: '#69b9e9' },
  { name: 'Mars', orbit: 0.42, size: 0.023, speed: 0.36, colour: '#dd8b6a' },
  { name: 'Jupiter', orbit: 0.57, size: 0.055, speed: 0.22, colour: '#e5ba9c' },
  { name: 'Saturn', orbit: 0.71, size: 0.047, speed: 0.17, colour: '#dfbf92' },
  { name: 'Uranus', orbit: 0.84, size: 0.037, speed: 0.12, colour: '#91d0d5' },
  { name: 'Neptune', orbit: 0.98, size: 0.035, speed: 0.09, colour: '#789be4' },
]

function drawRing(context: Pen, x: number, y: number, planet: number): void {
  context.beginPath()
  context.ellipse(x, y, 1.8 * planet, 0.52 * planet, -0.33, 0, 2 * Math.PI)
  context.strokeStyle = 'rgba(235, 213, 171, 0.84)'
  context.stroke()
}

/** The Sun and its eight planets. */
export function drawSolarScene(context: Pen, { size, time, tint }: SceneView): void {
  context.rotate(-0.26)
  const glow = context.createRadialGradient(0, 0, 0, 0, 0, 0.22 * size)
  glow.addColorStop(0, 'rgba(255, 202, 105, 0.66)')
  glow.addColorStop(1, 'rgba(255, 134, 43, 0)')
  fillDisc(context, 0, 0, 0.22 * size, glow)
  fillShadedBall(context, 0, 0, 0.073 * size, '#fff3c2', '#db7433')
  for (const [index, planet] of SOLAR_PLANETS.entries()) {
    const [wide, high, radius] = [planet.orbit * size, 0.52 * planet.orbit * size, planet.size * size]
    const angle = 0.55 + 2.4 * index + 0.25 * planet.speed * time
    const [x, y] = [wide * Math.cos(angle), high * Math.sin(angle)]
    strokeEllipse(context, [wide, high], 'whole', `rgba(${tint}, 0.35)`, 0.8)
    fillShadedBall(context, x, y, radius, planet.colour, '#243453')
    if (planet.name === 'Saturn') drawRing(context, x, y, radius)
  }
}
