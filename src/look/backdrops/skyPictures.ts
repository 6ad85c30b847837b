import { blackHole } from '@/look/backdrops/blackHole'
import { comets } from '@/look/backdrops/comet'
import { drawPointSphere, backdropSpherePoints } from '@/look/backdrops/pointSphere'
import { drawBackdropScene, type SceneId } from '@/look/backdrops/scenes/drawBackdropScene'
import type { SkyInks } from '@/look/backdrops/skyInks'
import { drawStarField, scatterStars } from '@/look/backdrops/starField'
import { starFlight } from '@/look/backdrops/starFlight'
import { drawVortex } from '@/look/backdrops/vortex'
import type { Pen } from '@/look/canvas/shapes'

export interface SkyView {
  width: number
  height: number
  density: number
  /** A phone, which draws less. */
  mobile: boolean
  /** The user wants little motion. */
  light: boolean
  /** Behind screens that people work with. */
  workspace: boolean
  /** A planet in the middle of the vortex. */
  planet: boolean
}

/** Draws the sky `seconds` after the last time, and `time` after the first; a step of 0 is a picture at rest. */
export type DrawSky = (context: Pen, moment: { seconds: number; time: number }, inks: SkyInks) => void

const turning = ({ mobile }: SkyView, time: number) => time * (mobile ? 0.1 : 0.22)
const count = ({ mobile, density }: SkyView, phone: number, desktop: number) =>
  Math.round(density * (mobile ? phone : desktop))

const PARTICLE_SKIES = {
  stars(view) {
    const [field, drawComets] = [scatterStars(view), comets()]
    return (context, { seconds }, inks) => {
      drawStarField(context, field, seconds, inks.star)
      if (seconds > 0) drawComets(context, view, seconds, inks)
    }
  },

  sphere(view) {
    const { width, height } = view
    const [field, points] = [scatterStars(view), backdropSpherePoints(count(view, 90, 420))]
    const ball = { x: width / 2, y: 0.54 * height, radius: 0.28 * Math.min(width, height) }
    return (context, { seconds, time }, inks) => {
      drawStarField(context, field, 0.35 * seconds, inks.star)
      drawPointSphere(context, points, ball, turning(view, time), inks)
    }
  },

  vortex(view) {
    const field = scatterStars(view)
    const planet = view.planet ? backdropSpherePoints(count(view, 90, 420)) : undefined
    return (context, { seconds, time }, inks) => {
      drawStarField(context, field, 0.2 * seconds, inks.star)
      drawVortex(context, view, time * (view.mobile ? -0.22 : -0.48), inks, planet)
    }
  },

  blackhole(view) {
    const { width, height, workspace, mobile } = view
    const field = scatterStars(view)
    const x = (workspace && !mobile ? 0.66 : 0.5) * width
    const hole = { x, y: 0.58 * height, size: Math.min(width, height), themed: workspace }
    const drawBlackHole = blackHole(count(view, 40, 180), hole)
    return (context, { seconds }, inks) => {
      drawStarField(context, field, 0.15 * seconds, inks.star)
      drawBlackHole(context, seconds, inks)
    }
  },

  glitter(view) {
    const drawStarFlight = starFlight(count(view, 22, 90), view)
    return (context, { seconds }, inks) => drawStarFlight(context, seconds, inks)
  },
} satisfies Record<string, (view: SkyView) => DrawSky>

export type SkyId = keyof typeof PARTICLE_SKIES | SceneId

const isParticleSky = (id: SkyId): id is keyof typeof PARTICLE_SKIES => id in PARTICLE_SKIES

/** A sky of this size, with its particles where chance puts them. */
export function createSky(id: SkyId, view: SkyView): DrawSky {
  if (isParticleSky(id)) return PARTICLE_SKIES[id](view)
  const field = scatterStars(view)
  return (context, { seconds, time }, { star, tint }) => {
    drawStarField(context, field, 0.06 * seconds, star)
    drawBackdropScene(context, id, view, { time, tint, light: view.light })
  }
}
