/*
 * Runs one dance in a canvas of its own, with two loops that share `moment`: the ear's beat asks
 * the director for the next moment, and the canvas animation hands the latest one to a worker that
 * draws it. Listening begins with the first picture later than second 0 and stops at rest, when
 * the moment falls back to a still one and a fresh director is made. The first order to the stage
 * is complete; later frames carry names, floor and palette only when they changed.
 */
import { log } from '@/core/log/logger'
import { sameItems } from '@/core/sameItems'
import { windowMode } from '@/core/window/windowMode'
import { DanceDirector, type DanceWishes, type Demonstration, stillMoment } from '@/dancer/danceDirector'
import { createDanceReader, type DanceReader } from '@/dancer/ear/danceReader'
import type { DancePalette } from '@/dancer/figure/figureColors'
import type { StageFrame } from '@/dancer/stage/drawStage'
import type { DanceFloor } from '@/dancer/stage/stageLayout'
import { animateSurface } from '@/look/canvas/animateCanvas'
import { onBeat } from '@/look/canvas/beat'
import { onThemeSnapshot, themeSnapshot } from '@/look/canvas/themeSnapshot'
import { canDrawElsewhere, workerSurface } from '@/look/canvas/workerSurface'
import type { DanceStyle } from '@/music/tags/danceStyle'
import './cabinDancer.css'

interface DancerWishes extends Omit<DanceWishes, 'dancers' | 'motion'> {
  /** One for each dancer. */
  names: readonly string[]
  floor?: DanceFloor
}

export interface Dance {
  /** Draws whoever came or went, also while nothing moves. */
  refresh(): void
  end(): void
}

const paletteNow = (): DancePalette => {
  const { scheme, palette } = themeSnapshot()
  const { gold, goldLight, paper } = palette
  return { gold: gold.rgb, goldLight: goldLight.rgb, paper: paper.rgb, lights: scheme === 'light' ? 0.4 : 1 }
}

function openStage(canvas: HTMLCanvasElement, order: StageFrame) {
  // Without a stage the `stage?.` calls below do nothing, but `hear` still runs and the director
  // still gets `tellStyle`.
  if (!canDrawElsewhere()) return undefined // the style is told all the same
  const worker = new Worker(new URL('./stage/stageWorker.ts', import.meta.url), { type: 'module' })
  worker.onerror = (event) => log.warn('dancer', 'the stage stays dark', event.message)
  const surface = workerSurface<StageFrame>(worker, canvas, order)
  return { ...surface, end: () => worker.terminate() }
}

/**
 * Dances in a canvas of its own for as long as that may move. A worker draws; the ear keeps a time of its own in this
 * thread, since a beat is lost when it waits for a slow screen.
 */
export function startDance(
  place: HTMLElement,
  wishes: () => DancerWishes,
  tellStyle: (style: DanceStyle) => void,
  demo?: Demonstration,
  reader: DanceReader = createDanceReader(),
): Dance {
  let director = new DanceDirector(reader, tellStyle, demo)
  let moment = stillMoment(demo?.style)
  let stopListening: (() => void) | undefined

  let { names, floor } = wishes()
  let { palette: shownPalette } = themeSnapshot()
  const canvas = place.appendChild(document.createElement('canvas'))
  canvas.className = 'cabin-dancer'
  const stage = openStage(canvas, { seconds: 0, moment, names, floor, palette: paletteNow() })
  const draw = (seconds: number) => {
    const frame: StageFrame = { seconds, moment }
    const { palette } = themeSnapshot()
    // Compares the snapshot's own palette, since `paletteNow` builds a new object with each call
    // and would differ every time.
    if (palette !== shownPalette) frame.palette = paletteNow()
    shownPalette = palette
    const wanted = wishes()
    if (!sameItems(wanted.names, names)) frame.names = names = wanted.names
    // The floor is compared by identity, the names by content: an equal floor in a new object is
    // sent again.
    if (wanted.floor !== floor) frame.floor = floor = wanted.floor
    return stage?.draw(frame)
  }

  const hear = (now: number) => {
    const { names: dancers, floor: _floor, ...wanted } = wishes()
    try {
      // A motion scale of 0 becomes 1, so the director doesn't get a zero here.
      moment = director.advance(now, { ...wanted, dancers: dancers.length, motion: themeSnapshot().motionScale || 1 })
    } catch (error) {
      log.warn('dancer', 'the dance broke off', error)
      end()
    }
  }
  const rest = () => {
    // A rest before anything was heard changes nothing; otherwise the reader gives up its hold and
    // the next dance starts with a new director.
    if (!stopListening) return
    stopListening()
    stopListening = undefined
    reader.disconnect()
    moment = stillMoment(demo?.style)
    director = new DanceDirector(reader, tellStyle, demo) // afterwards the music may be another one
  }
  const stopPictures = animateSurface(
    canvas,
    {
      resize: (size) => stage?.resize(size),
      draw(seconds) {
        // Second 0 is a still picture and needs no ear. From then on `??=` keeps it to one
        // listener until `rest` clears it.
        if (seconds > 0) stopListening ??= onBeat(60, hear)
        return draw(seconds)
      },
    },
    { fps: { full: 60, light: 30 }, longestStep: 0.064, sharpness: 1.5, onRest: rest },
  )
  const refresh = () => {
    // While the ear listens, the next picture picks up new wishes by itself, so an extra one is
    // drawn only at rest in a shown window.
    if (!stopListening && windowMode() === 'shown') void draw(0)
  }
  const stopTheme = onThemeSnapshot(refresh)
  // Also called by `hear` after an error, so a dance that broke off takes its canvas away and
  // doesn't start again.
  function end(): void {
    stopPictures()
    stopTheme()
    stopListening?.()
    reader.disconnect()
    stage?.end()
    canvas.remove()
  }
  return { refresh, end }
}
