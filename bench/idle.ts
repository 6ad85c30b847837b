import type { Page } from '@playwright/test'
import { type BackdropId, defaultLook, LOOK_BACKDROPS } from '@/core/theme/palettes'
import type { Desk, Program } from './desk'
import { mainThreadClock, untilUncovered } from './probes'
import { median, ratioRow, type Row, RUNS } from './row'

const SPAN_MS = 700
const SKY = '.workspace-backdrop'

declare global {
  /** How often the large canvas was cleared, and how often anybody asked for a frame or cleared any canvas. */
  var drawn: { sky: number; any: number }
}

/** Runs in the page. */
function countFrames(sky: string): void {
  globalThis.drawn = { sky: 0, any: 0 }
  const canvas = document.querySelector(sky)
  const clearRect = Reflect.get(CanvasRenderingContext2D.prototype, 'clearRect')
  CanvasRenderingContext2D.prototype.clearRect = function (...area) {
    if (this.canvas === canvas) drawn.sky++
    drawn.any++
    clearRect.apply(this, area)
  }
  const ask = requestAnimationFrame
  globalThis.requestAnimationFrame = (step) => {
    drawn.any++
    return ask(step)
  }
}

/** Runs in the page: clears its canvas that often, evenly, and then rests. */
async function clearCanvas([times, span]: readonly [number, number]): Promise<void> {
  const pen = document.querySelector('canvas')!.getContext('2d')!
  const started = performance.now()
  for (let done = 0; done < times;) {
    if ((await new Promise(requestAnimationFrame)) - started < ((done + 0.75) * span) / times) continue
    pen.clearRect(0, 0, pen.canvas.width, pen.canvas.height)
    done++
  }
}

async function workOf(page: Page): Promise<(span: () => Promise<void>) => Promise<number>> {
  const clock = await mainThreadClock(page)
  return async (span) => {
    await page.bringToFront()
    const before = await clock()
    await span()
    return (await clock()) - before
  }
}

/** In turns: the program idles, and then it is hidden while a bare canvas is cleared as often. */
async function watchSky({ page, shell }: Program) {
  await untilUncovered(page)
  await page.getByRole('button', { name: /паспорт$/ }).click() // the chats have no sky
  await page.mouse.move(0, 0)
  const other = await page.context().newPage()
  const size = await page.locator(SKY).evaluate(async (canvas: HTMLCanvasElement) => {
    await probes.painted()
    return `width="${canvas.width}" height="${canvas.height}"`
  })
  await other.setContent(`<canvas ${size}></canvas>`)
  await page.evaluate(countFrames, SKY)
  const [ourWork, bareWork] = [await workOf(page), await workOf(other)]
  const counts = () => page.evaluate(() => drawn)
  const figures = { ours: [] as number[], bare: [] as number[], hidden: 0 }
  await page.waitForTimeout(SPAN_MS) // the screen has come in
  for (let run = 0; run < RUNS; run++) {
    const before = await counts()
    figures.ours.push(await ourWork(() => page.waitForTimeout(SPAN_MS)))
    const frames = (await counts()).sky - before.sky
    if (frames === 0) throw new Error('The sky stands still')
    shell.tell('windowMode', 'hidden')
    await page.waitForTimeout(50)
    const { any } = await counts()
    figures.bare.push(await bareWork(() => other.evaluate(clearCanvas, [frames, SPAN_MS] as const)))
    figures.hidden += (await counts()).any - any
    shell.tell('windowMode', 'shown')
  }
  return figures
}

const idleUnder = (desk: Desk, backdrop: BackdropId) =>
  desk.measure(async ({ files, run }) => {
    files.profileSaveSettings({ ...(files.profileLoad().settings as object), look: { ...defaultLook(), backdrop } })
    return { backdrop, ...(await run(watchSky)) }
  })

/** Leaves the program open where its sky moves, under each of the skies. */
export async function idle(desk: Desk): Promise<Row[]> {
  const skies = []
  for (const { id } of LOOK_BACKDROPS) if (id !== 'plain') skies.push(await idleUnder(desk, id))
  const cost = ({ ours, bare }: { ours: number[]; bare: number[] }) => median(ours) / median(bare)
  console.log(skies.map((sky) => `${sky.backdrop} ${cost(sky).toFixed(2)}`).join(', '))
  const usual = skies.find(({ backdrop }) => backdrop === defaultLook().backdrop)!
  const costliest = skies.toSorted((a, b) => cost(b) - cost(a))[0]!
  const hidden = skies.reduce((sum, sky) => sum + sky.hidden, 0)
  const scale = { beside: 'a bare canvas of that size, cleared as often', unit: `ms in ${SPAN_MS} ms`, most: 2 }
  return [
    ratioRow(
      { what: 'leaves it open, idle, under the moving sky: main-thread time', ...scale },
      usual.ours,
      usual.bare,
    ),
    ratioRow(
      { what: `the same under the costliest of all ${skies.length} skies (${costliest.backdrop})`, ...scale },
      costliest.ours,
      costliest.bare,
    ),
    {
      what: 'frames while the window is hidden',
      beside: '',
      measured: `${hidden}`,
      goal: 'none',
      reached: hidden === 0,
    },
  ]
}
