import type { CDPSession, Page } from '@playwright/test'
import { anna, type Desk, type Program } from './desk'
import { chatRow, mainThreadClock, untilUncovered } from './probes'
import { median, ratioRow, type Row, RUNS } from './row'

const REST_MS = 2000
const TYPED = 'съешь же ещё этих мягких французских булок'
const friend = { name: 'boris', password: 'secret' }
const liquid = '[data-animate]'

interface TraceEvent {
  name: string
}

/** The frames that the browser puts together while nobody does anything. */
async function composedFrames(tools: CDPSession, rest: () => Promise<void>): Promise<number> {
  const events: TraceEvent[] = []
  const collect = ({ value }: { value: object[] }) => void events.push(...(value as TraceEvent[]))
  tools.on('Tracing.dataCollected', collect)
  const ended = new Promise((resolve) => tools.once('Tracing.tracingComplete', resolve))
  await tools.send('Tracing.start', { transferMode: 'ReportEvents', traceConfig: { includedCategories: ['viz'] } })
  await rest()
  await tools.send('Tracing.end')
  await ended
  tools.off('Tracing.dataCollected', collect)
  return events.filter(({ name }) => name === 'Display::DrawAndSwap').length
}

/** Runs in the page: counts how often the passport's picture is drawn. */
function countLiquid(picture: string): void {
  globalThis.framesSoFar = 0
  const clearRect = Reflect.get(CanvasRenderingContext2D.prototype, 'clearRect')
  CanvasRenderingContext2D.prototype.clearRect = function (...area) {
    if (this.canvas.matches(picture)) framesSoFar++
    clearRect.apply(this, area)
  }
}

/** All that the main thread does for a letter until it is painted, in milliseconds; the median. */
async function workPerLetter(page: Page): Promise<number> {
  await page.bringToFront()
  const field = page.locator('textarea')
  await field.click()
  const tools = await page.context().newCDPSession(page)
  const clock = await mainThreadClock(page)
  const times: number[] = []
  for (const text of TYPED) {
    const before = await clock()
    await tools.send('Input.dispatchKeyEvent', { type: 'keyDown', key: text, text })
    await tools.send('Input.dispatchKeyEvent', { type: 'keyUp', key: text })
    await page.evaluate(() => new Promise(requestAnimationFrame))
    times.push((await clock()) - before)
  }
  if ((await field.inputValue()) !== TYPED) throw new Error('The keys did not reach the field')
  await field.clear()
  return median(times)
}

async function watch({ page }: Program) {
  await untilUncovered(page)
  await chatRow(page, friend.name).click()
  await page.getByText('Нет сообщений').waitFor() // the archive has been read
  await page.mouse.move(0, 0)
  await page.evaluate(countLiquid, liquid)
  const tools = await page.context().newCDPSession(page)
  const [composed, moved]: [number[], number[]] = [[], []]
  for (let run = 0; run < RUNS; run++) {
    const before = await page.evaluate(() => framesSoFar)
    composed.push(await composedFrames(tools, () => page.waitForTimeout(REST_MS)))
    moved.push((await page.evaluate(() => framesSoFar)) - before)
  }
  if (median(moved) === 0) throw new Error('The liquid stands still')

  const bare = await page.context().newPage()
  await bare.setContent('<textarea></textarea>')
  const [ours, theirs]: [number[], number[]] = [[], []]
  for (let run = 0; run < RUNS; run++) {
    ours.push(await workPerLetter(page))
    theirs.push(await workPerLetter(bare))
  }
  return { composed, moved, ours, theirs }
}

/** A chat is open: nobody does anything, and then somebody writes. */
export async function openChat(desk: Desk): Promise<Row[]> {
  const { composed, moved, ours, theirs } = await desk.measure(async ({ space, run }) => {
    await space.addPeople([anna, friend])
    return run(watch)
  })
  return [
    ratioRow(
      {
        what: 'leaves a chat open, idle: frames that the browser puts together',
        beside: "frames in which the passport's liquid moves",
        unit: `in ${REST_MS / 1000} s`,
        most: 1.2,
      },
      composed,
      moved,
    ),
    ratioRow(
      { what: 'writes there: main-thread time for each letter', beside: 'a bare text field', unit: 'ms', most: 4 },
      ours,
      theirs,
    ),
  ]
}
