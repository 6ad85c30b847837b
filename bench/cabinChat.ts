import { chromium } from '@playwright/test'
import { launchOptions } from '../e2e/support/browser'
import { servePageWith } from '../e2e/support/callJourney'
import { keyTime } from './longChat'
import { installProbes } from './probes'
import { ratioRow, type Row, RUNS } from './row'

/** The lookbook's cabins: their people are made up, and speak without ten browsers beside. */
const CABINS = { lively: 'Все говорят', quiet: 'Десятеро молчат' }

/** Whoever speaks changes the cabin many times a second; its chat must not feel it. */
export async function cabinChat(): Promise<Row[]> {
  const book = await servePageWith('', 'lookbook/index.html')
  const browser = await chromium.launch(launchOptions())
  const typeIn = async (cabin: string): Promise<number> => {
    const page = await browser.newPage({ viewport: { width: 1280, height: 800 } })
    await page.addInitScript(installProbes)
    await page.goto(`${book.address}lookbook/?cabin=${encodeURIComponent(cabin)}`)
    const time = await keyTime(page, await page.context().newCDPSession(page))
    await page.close()
    return time
  }
  try {
    const lively: number[] = []
    const quiet: number[] = []
    for (let run = 0; run < RUNS; run++) {
      lively.push(await typeIn(CABINS.lively))
      quiet.push(await typeIn(CABINS.quiet))
    }
    const what = "types in a cabin's chat while ten people speak: a key press, the median of 100"
    return [ratioRow({ what, beside: 'the same ten silent', unit: 'ms', most: 1.2 }, lively, quiet)]
  } finally {
    await browser.close()
    await book.stop()
  }
}
