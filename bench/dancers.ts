/*
 * Measures what dancing figures cost somebody who types beside them and somebody who watches them.
 * Typing gets a new page for each run, with the dancing and the silent cabin in turns. Watching
 * keeps two floors open, with ten dancers and with one, and compares the ten with a bare canvas on
 * a third page. watchFloor reads time from the page's main thread but counts pictures inside the
 * worker that draws them. One browser and one served lookbook carry all of this, and both are
 * closed even after a failure.
 */
import { type Browser, chromium, type Page } from '@playwright/test'
import { launchOptions } from '../e2e/support/browser'
import { servePageWith } from '../e2e/support/callJourney'
import { clearCanvas, countDrawnFrames, workOf } from './idle'
import { keyTime } from './longChat'
import { installProbes } from './probes'
import { median, ratioRow, type Row, RUNS } from './row'

const SPAN_MS = 1500
/** Half a millisecond is looked for, which five runs tell from chance too seldom. */
const TYPING_RUNS = 11
/** The lookbook's. */
const CABINS = { dancing: 'Танцуют десятеро', quiet: 'Десятеро молчат' }

async function opened(browser: Browser, address: string): Promise<Page> {
  const page = await browser.newPage({ viewport: { width: 1280, height: 800 } })
  // Has to be registered before goto, since init scripts run only in documents created afterwards.
  await page.addInitScript(installProbes)
  await page.goto(address)
  return page
}

/** The lookbook's floor, where they dance to a song that its page makes up. */
async function watchFloor(browser: Browser, book: string, count: number) {
  const page = await opened(browser, `${book}?dancers=${count}&moves=none&unprobed`)
  await page.getByText('♪ house').click()
  // Kept as ready attributes, such as width="800" height="600", which go straight into the tag of
  // the bare canvas.
  const size = await page
    .locator('.cabin-dancer')
    .evaluate((canvas) => `width="${canvas.clientWidth}" height="${canvas.clientHeight}"`)
  await page.waitForTimeout(SPAN_MS)
  // Takes the newest worker of that kind. The wait before gives it time to start; without one the
  // next line would throw.
  const painter = page.workers().findLast((worker) => worker.url().includes('stageWorker'))!
  // Counting happens in the worker's own global scope, so framesSoFar has to be read there and not
  // on the page.
  await painter.evaluate(countDrawnFrames)
  const drawn = () => painter.evaluate(() => framesSoFar)
  const work = await workOf(page)
  return {
    page,
    size,
    async span() {
      // The difference of two readings is taken, so the counter needs no reset between spans. Both
      // readings lie outside the timed work.
      const before = await drawn()
      const time = await work(() => page.waitForTimeout(SPAN_MS))
      return { time, frames: (await drawn()) - before }
    },
  }
}

/** Ten people dance, and nobody who types beside them may feel it. */
export async function dancers(): Promise<Row[]> {
  const served = await servePageWith('', 'lookbook/index.html')
  const book = `${served.address}lookbook/`
  const browser = await chromium.launch(launchOptions())
  const typeIn = async (cabin: string) => {
    const page = await opened(browser, `${book}?cabin=${encodeURIComponent(cabin)}`)
    // Without this wait the keys could be timed before anybody dances.
    if (cabin === CABINS.dancing) await page.locator('.cabin-dancer').waitFor()
    const time = await keyTime(page, await page.context().newCDPSession(page))
    await page.close()
    return time
  }
  try {
    const [moving, still]: [number[], number[]] = [[], []]
    // The two cabins take turns, so that a slow spell of the machine doesn't fall on one series
    // alone.
    for (let run = 0; run < TYPING_RUNS; run++) {
      moving.push(await typeIn(CABINS.dancing))
      still.push(await typeIn(CABINS.quiet))
    }
    const [ours, bare, many, few]: [number[], number[], number[], number[]] = [[], [], [], []]
    const ten = await watchFloor(browser, book, 10)
    const one = await watchFloor(browser, book, 1)
    const other = await browser.newPage()
    await other.setContent(`<canvas ${ten.size}></canvas>`)
    const bareWork = await workOf(other)
    for (let run = 0; run < RUNS; run++) {
      const { time, frames } = await ten.span()
      ours.push(time)
      many.push(frames)
      few.push((await one.span()).frames)
      // Depends on the span just measured: if the ten were drawn 90 times, the canvas is cleared
      // 90 times in the same 1500 ms.
      bare.push(await bareWork(() => other.evaluate(clearCanvas, [frames, SPAN_MS] as const)))
    }
    // Turns pictures per span into pictures a second: 90 in 1.5 s are 60. With 60 for the single
    // dancer, 48 for the ten just reach the goal of 0.8.
    const [pictures, alone] = [median(many) / (SPAN_MS / 1000), median(few) / (SPAN_MS / 1000)]
    return [
      ratioRow(
        {
          what: "types in a cabin's chat while ten figures dance: a key press, the median of 100",
          beside: 'the same ten without music',
          unit: 'ms',
          most: 1.2,
        },
        moving,
        still,
      ),
      ratioRow(
        {
          what: 'watches ten dance to a song: main-thread time',
          beside: 'a bare canvas of that size, cleared as often',
          unit: `ms in ${SPAN_MS / 1000} s`,
          most: 2,
        },
        ours,
        bare,
      ),
      {
        what: 'pictures a second meanwhile',
        beside: 'one who dances',
        measured: `${(pictures / alone).toFixed(2)} (${pictures.toFixed(0)} / ${alone.toFixed(0)})`,
        goal: 'at least 0.8',
        reached: pictures / alone >= 0.8,
      },
    ]
  } finally {
    await browser.close()
    await served.stop()
  }
}
