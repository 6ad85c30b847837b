import type { Page } from '@playwright/test'
import { createCabin, openSection } from '../e2e/support/cabinScreens'
import { type BackdropId, defaultLook } from '@/core/theme/palettes'
import { anna, type Desk, type Program } from './desk'
import { BARE_CANVAS, bareCanvas, browserCost, chatRow, costAtRest, mainThreadClock, untilUncovered } from './probes'
import { limitRow, median, noneRow, ratioRow, type Row, RUNS } from './row'

const SPAN_MS = 1500
const AFTER_PRESS_MS = 15_000
const SKY = '.workspace-backdrop'
const boris = { name: 'boris', password: 'secret' }

/**
 * What lies open all day, by the words on its button, and how many bare canvases it may cost without a graphics card.
 * The list comes after a section, which closes the chat.
 */
const SCREENS: readonly (readonly [what: string, button: string | RegExp, most: number])[] = [
  ['the passport', /паспорт$/, 2.5],
  ['the Shuttle', 'Шаттл', 2.5],
  ['the VPN', 'ВПН', 2.5],
  ['the links', 'Линк', 2.5],
  ['the notes', 'Dodizo', 2.5],
  ['the shop', 'Шоп', 2.5],
  ['the SOS', 'СОС', 2.5],
  ['the partner programme', 'Партнёр', 2.5],
  ['the list of chats', 'Чаты', 0.4],
  ['a chat', boris.name, 0.8],
]

declare global {
  var framesSoFar: number
}

/** Runs in the page: whoever moves anything asks for frames. */
export function countAskedFrames(): void {
  globalThis.framesSoFar = 0
  const ask = requestAnimationFrame
  globalThis.requestAnimationFrame = (step) => {
    framesSoFar++
    return ask(step)
  }
}

/** Runs in the worker that draws; small pictures beside the large one don't count. */
export function countDrawnFrames(): void {
  globalThis.framesSoFar = 0
  const clearRect = Reflect.get(OffscreenCanvasRenderingContext2D.prototype, 'clearRect')
  OffscreenCanvasRenderingContext2D.prototype.clearRect = function (...area) {
    if (this.canvas.height > 200) framesSoFar++
    clearRect.apply(this, area)
  }
}

/** Runs in the page: clears its canvas that often, evenly, and then rests. */
export async function clearCanvas([times, span]: readonly [number, number]): Promise<void> {
  const pen = document.querySelector('canvas')!.getContext('2d')!
  const started = performance.now()
  for (let done = 0; done < times;) {
    if ((await new Promise(requestAnimationFrame)) - started < ((done + 0.75) * span) / times) continue
    pen.clearRect(0, 0, pen.canvas.width, pen.canvas.height)
    done++
  }
}

export async function workOf(page: Page): Promise<(span: () => Promise<void>) => Promise<number>> {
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
  await page.getByRole('button', { name: 'Шаттл' }).click() // the chats have no sky, and the passport has a planet too
  await page.mouse.move(0, 0)
  const other = await page.context().newPage()
  const size = await page.locator(SKY).evaluate(async (canvas: HTMLCanvasElement) => {
    await probes.painted()
    return `width="${canvas.clientWidth}" height="${canvas.clientHeight}"`
  })
  await other.setContent(`<canvas ${size}></canvas>`)
  const painter = page.workers().findLast((worker) => worker.url().includes('skyWorker'))!
  await painter.evaluate(countDrawnFrames)
  await page.evaluate(countAskedFrames)
  const [ourWork, bareWork] = [await workOf(page), await workOf(other)]
  const drawn = () => painter.evaluate(() => framesSoFar)
  const askedOrDrawn = async () => (await page.evaluate(() => framesSoFar)) + (await drawn())
  const figures = { frames: 0, ours: [] as number[], bare: [] as number[], hidden: 0 }
  await page.waitForTimeout(SPAN_MS) // the screen has come in
  for (let run = 0; run < RUNS; run++) {
    const before = await drawn()
    figures.ours.push(await ourWork(() => page.waitForTimeout(SPAN_MS)))
    const frames = (await drawn()) - before
    if (frames === 0) throw new Error('The sky stands still')
    figures.frames += frames
    shell.tell('windowMode', 'hidden')
    await page.waitForTimeout(100) // the frame under way
    const whenHidden = await askedOrDrawn()
    figures.bare.push(await bareWork(() => other.evaluate(clearCanvas, [frames, SPAN_MS] as const)))
    figures.hidden += (await askedOrDrawn()) - whenHidden
    shell.tell('windowMode', 'shown')
  }
  return figures
}

const idleUnder = (desk: Desk, backdrop: BackdropId) =>
  desk.measure(({ files, run }) => {
    files.profileSaveSettings({ ...(files.profileLoad().settings as object), look: { ...defaultLook(), backdrop } })
    return run(watchSky)
  })

/** Sound has to be there at once, and yet the processor should sleep. */
async function countWakeUps({ page }: Program): Promise<number> {
  await untilUncovered(page)
  await page.getByRole('button', { name: 'Чаты' }).click() // from a press on the program may sound
  await page.mouse.move(0, 0)
  await page.waitForTimeout(AFTER_PRESS_MS)
  const { wakeUps } = await browserCost(page)
  const counts: number[] = []
  for (let run = 0; run < RUNS; run++) {
    const [before, began] = [await wakeUps(), performance.now()]
    await page.waitForTimeout(SPAN_MS)
    counts.push(((await wakeUps()) - before) / ((performance.now() - began) / 1000))
  }
  return median(counts)
}

/** Whoever has the program open all day has been in a cabin. */
async function visitCabin(page: Page): Promise<void> {
  await openSection(page)
  await createCabin(page, 'Гостиная')
  await page.getByRole('button', { name: 'Выйти из каюты' }).click()
  await page.mouse.move(0, 0)
  await page.waitForTimeout(AFTER_PRESS_MS)
}

/** What the whole browser costs while nobody does anything, on one screen after the other. */
async function restOnScreens({ page }: Program) {
  await untilUncovered(page)
  await visitCabin(page)
  const bare = await bareCanvas()
  try {
    const [ours, theirs] = [await costAtRest(page), await costAtRest(bare.page)]
    const costs = SCREENS.map((): number[] => [])
    const least: number[] = []
    for (let run = 0; run < RUNS; run++)
      for (const [index, [, button]] of SCREENS.entries()) {
        const isChat = button === boris.name
        const opener = isChat ? chatRow(page, button) : page.locator('.rail').getByRole('button', { name: button })
        await opener.dispatchEvent('click') // a real press would keep the sound awake for a while
        await page.waitForTimeout(SPAN_MS) // the screen has come in
        const [cost, bareCost] = await Promise.all([ours(), theirs()])
        costs[index]!.push(cost)
        least.push(bareCost)
      }
    return { costs, least }
  } finally {
    await bare.close()
  }
}

export async function screensAtRest(desk: Desk): Promise<Row[]> {
  const { costs, least } = await desk.measure(async ({ space, run }) => {
    await space.addPeople([anna, boris])
    return run(restOnScreens)
  })
  return SCREENS.map(([screen, , most], index) => {
    const what = `leaves ${screen} open: processor time of the whole browser`
    return ratioRow({ what, beside: BARE_CANVAS, unit: 'ms a second', most }, costs[index]!, least)
  })
}

/** Leaves the program open where its sky moves, and where nothing does. */
export async function idle(desk: Desk): Promise<Row[]> {
  const usual = await idleUnder(desk, defaultLook().backdrop)
  const richest = await idleUnder(desk, 'supernova')
  const wakeUps = await desk.measure(({ files, run }) => {
    files.profileSaveSettings({ ...(files.profileLoad().settings as object), motion: 'off' })
    return run(countWakeUps)
  })
  const row = (what: string, { ours, bare, frames }: typeof usual) => {
    const beside = `a bare canvas of that size, cleared as often (${Math.round(frames / RUNS / (SPAN_MS / 1000))} a second)`
    return ratioRow({ what, beside, unit: `ms in ${SPAN_MS / 1000} s`, most: 2 }, ours, bare)
  }
  const hidden = usual.hidden + richest.hidden
  return [
    row("looks at the Shuttle's stars: main-thread time", usual),
    row('the same under the richest sky, the supernova', richest),
    noneRow('frames while the window is hidden', hidden),
    limitRow('leaves it open with movement off: how often the processor wakes for it', wakeUps, 'times a second', 160),
    ...(await screensAtRest(desk)),
  ]
}
