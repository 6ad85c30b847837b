import type { Pen } from '@/look/canvas/shapes'
import { pictureSurface } from '@/look/canvas/surface'
import { drawLiquid, type LiquidInks } from '@/look/liquid/drawLiquid'
import { flow, isCalm, kick, lean, STILL } from '@/look/liquid/liquid'

type Pace = 'full' | 'light' | 'still'

/** What the liquid doesn't know by itself. */
export type GlassNews = LiquidInks | { pace: Pace } | { kick: number } | { across: number; moved: number }

/** Frames a second. */
const FPS = { full: 30, light: 15 }
/** Only one of so many is drawn while nobody stirs the liquid: it moves by less than anybody sees from one to the next. */
const CALM_FRAMES = 4
/** In seconds. */
const LONGEST_STEP = 0.05

/** The liquid moves all day. It does so by itself, since a page that asks for each picture has to wake for it too. */
export function liquidGlass(context: Pen) {
  let liquid = STILL
  let inks: LiquidInks | undefined
  let pace: Pace = 'still'
  let last = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  const { draw, resize } = pictureSurface(context, { draw: (pen) => inks && drawLiquid(pen, liquid, inks) })

  const goOn = () => {
    clearTimeout(timer)
    if (pace === 'still') return
    const light = pace === 'light'
    const frames = isCalm(liquid) ? CALM_FRAMES : 1
    const move = () => {
      const now = performance.now()
      const seconds = Math.min(LONGEST_STEP, (now - last) / 1000 / frames)
      last = now
      for (let frame = 0; frame < frames; frame++) liquid = flow(liquid, seconds, light)
      void draw(0)
      goOn()
    }
    timer = setTimeout(move, (frames * 1000) / FPS[pace])
  }
  const setPace = (wanted: Pace) => {
    pace = wanted
    if (pace === 'still') liquid = STILL
    last = performance.now()
    goOn()
  }
  const stir = (stirred: typeof liquid) => {
    const wakes = isCalm(liquid) && !isCalm(stirred)
    liquid = stirred
    if (wakes) goOn()
  }

  return {
    resize,
    draw(news: GlassNews) {
      if ('kick' in news) return stir(kick(liquid, news.kick))
      if ('across' in news) return stir(lean(liquid, news.across, news.moved))
      if ('pace' in news) setPace(news.pace)
      else inks = news
      void draw(0)
    },
  }
}
