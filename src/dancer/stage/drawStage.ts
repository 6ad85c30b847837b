/*
 * Composes the whole picture and keeps what lasts from one to the next: moment, palette, names,
 * floor, artwork, particles and the last beat seen. A new frame is first written into these shared
 * variables, then the surface is asked to draw, and its callback reads them. The order of painting
 * gives the depth: soft lights, floor ring, figures, then the front lights and the haze. The fade
 * comes last, since it thins out all that is already there.
 */
import type { DanceMoment } from '@/dancer/danceMoment'
import { drawFigure } from '@/dancer/figure/drawFigure'
import { createFigureArt } from '@/dancer/figure/figureArt'
import { type DancePalette, figureColors } from '@/dancer/figure/figureColors'
import { drawFloorGlow, drawFloorHaze, drawFloorRing, drawLightBeams } from '@/dancer/stage/backdrop'
import { figuresAt } from '@/dancer/stage/figuresAt'
import { makeGlows, Particles } from '@/dancer/stage/particles'
import { createSoftLayer } from '@/dancer/stage/softLayer'
import { type DanceFloor, stageLayout } from '@/dancer/stage/stageLayout'
import type { Pen } from '@/look/canvas/shapes'
import { type CanvasSize, pictureSurface } from '@/look/canvas/surface'

export interface StageFrame {
  /** Since the last one; 0 draws the same lights again. */
  seconds: number
  moment: DanceMoment
  /** What seldom changes comes when it did. */
  palette?: DancePalette
  /** One for each dancer. */
  names?: readonly string[]
  /** Without one they have the whole picture. */
  floor?: DanceFloor
}

/**
 * Palette and names are required at the start because later frames may leave them out and there
 * must be something to fall back on.
 */
type StageOrder = Required<Omit<StageFrame, 'floor'>> & Pick<StageFrame, 'floor'>

/** The dancers are decoration. An `opacity` of the whole canvas would have the browser mix the window for every picture. */
function fade(pen: Pen, [width, height]: readonly [number, number]): void {
  // Multiplies the opacity of what is already painted by 0.7. The usual mode has to be put back,
  // or whatever this pen paints next would act as a mask too.
  pen.globalCompositeOperation = 'destination-in'
  pen.fillStyle = 'rgb(0 0 0 / 0.7)'
  pen.fillRect(0, 0, width, height)
  pen.globalCompositeOperation = 'source-over'
}

/** The dancers between their lights. */
export function createStage(context: OffscreenCanvasRenderingContext2D, order: StageOrder) {
  let { moment, palette, names, floor } = order
  let ratio = 1
  // Reads the palette and the ratio as they are now, so it has to run again after either is
  // changed.
  const dress = () => ({ glows: makeGlows(palette), art: createFigureArt(figureColors(palette), ratio) })
  let dressed = dress()
  let size: readonly [number, number] = [1, 1]
  let lastBeat = -1
  const particles = new Particles()
  const soft = createSoftLayer()

  const moveLights = (seconds: number) => {
    const { beat, energy, motion } = moment
    const whole = Math.floor(beat)
    // Bursts once on entering an even beat: from 3.9 to 4.1 it does, from 4.1 to 4.5 no more. The
    // beat is noted even when energy is too low, so a rise in the middle of it sets off nothing
    // late.
    if (whole !== lastBeat && energy > 0.3 && whole % 2 === 0) particles.burst(...size)
    lastBeat = whole
    particles.move(1000 * seconds, ...size, motion)
  }
  const surface = pictureSurface(context, {
    resize(width, height) {
      size = [width, height]
      particles.seed(width, height)
    },
    draw(pen, seconds) {
      const { beat, energy, still } = moment
      const { art, glows } = dressed
      const lights = palette.lights * Math.min(1, size[0] / size[1]) // on a phone they lie on top of each other
      if (!still && seconds > 0) moveLights(seconds)
      const { top, height } = floor ?? { top: 0, height: size[1] }
      // Reaches down to the lower edge of the dancers' floor, so glow and ring lie at their feet:
      // with top 100 and height 300 they are centred at 0.94 * 400 = 376. Beams and haze keep to
      // the whole picture.
      const ground = [size[0], top + height] as const
      soft(pen, size, lights, (layer) => {
        drawLightBeams(layer, palette, size, beat, energy)
        drawFloorGlow(layer, palette, ground, beat, energy)
        particles.draw(layer, glows, false)
      })
      const layout = stageLayout(size[0], { top, height }, names.length)
      if (layout.places.length > 0) drawFloorRing(pen, palette, ground, beat, energy)
      for (const figure of figuresAt(moment, layout, names)) drawFigure(pen, art, figure)
      soft(pen, size, lights, (layer) => {
        particles.draw(layer, glows, true)
        drawFloorHaze(layer, palette, size)
      })
      fade(pen, size)
    },
  })
  return {
    resize(next: CanvasSize) {
      if (next.ratio !== ratio) {
        ratio = next.ratio
        dressed = dress() // names are as sharp as the canvas
      }
      surface.resize(next)
    },
    draw(frame: StageFrame) {
      moment = frame.moment
      names = frame.names ?? names
      floor = frame.floor ?? floor
      // A palette that comes along rebuilds glows and artwork even if it equals the last one, so
      // sending it with each frame would cost that work each time.
      if (frame.palette) {
        palette = frame.palette
        dressed = dress()
      }
      void surface.draw(frame.seconds)
    },
  }
}
