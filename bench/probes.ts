import { readdirSync, readFileSync } from 'node:fs'
import { type CDPSession, chromium, type Page } from '@playwright/test'
import { launchOptions } from '../e2e/support/browser'

const REST_MS = 4000

/** What the bench sees from inside the page. Times are the page's own, in milliseconds since it began to load. */
interface Probes {
  /** When each milestone of the log came first. */
  markers: Record<string, number>
  /** The browser reports tasks from 50 ms on. */
  longTasks: PerformanceEntry[]
  /** When the next frame is painted. */
  painted: () => Promise<number>
  /** When the first frame is painted in which the test holds. */
  paintedWith: (test: () => boolean) => Promise<number>
}

declare global {
  var probes: Probes
}

/** Runs in the page, before its own script. */
export function installProbes(): void {
  const afterThisTask = () =>
    new Promise<number>((resolve) => {
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = () => resolve(performance.now())
      port2.postMessage(null)
    })
  const paintedWith = async (test: () => boolean) => {
    const giveUp = performance.now() + 40_000
    do {
      if ((await new Promise(requestAnimationFrame)) > giveUp) throw new Error(`Never came true: ${String(test)}`)
    } while (!test())
    return afterThisTask()
  }
  globalThis.probes = { markers: {}, longTasks: [], painted: () => paintedWith(() => true), paintedWith }
  new PerformanceObserver((list) => probes.longTasks.push(...list.getEntries())).observe({ type: 'longtask' })
  // Nobody works with the developer tools attached, which copy and keep whatever is logged.
  console.debug = console.info = (line: unknown) => {
    const marker = /MARKER\|(\w+)/.exec(String(line))?.[1]
    if (marker) probes.markers[marker] ??= performance.now()
  }
}

/** The developer tools that Playwright itself has attached to the page. */
function attachedTools(page: Page): CDPSession {
  interface Inside {
    _connection: { toImpl(page: Page): { delegate: { _mainFrameSession: { _client: CDPSession } } } }
  }
  return (page as unknown as Inside)._connection.toImpl(page).delegate._mainFrameSession._client
}

/**
 * Playwright has every frame of every socket copied to itself, megabytes with each saved key, and offers no switch for
 * that. It would count as the page's own work.
 */
export async function stopWatchingNetwork(page: Page): Promise<void> {
  await attachedTools(page).send('Network.disable')
}

/**
 * With tools attached, each Error notes its line in the source. React makes some while it loads, and for their lines
 * the browser parses the program a second time: 35 ms that nobody else waits for.
 */
export async function stopLocatingErrors(page: Page): Promise<void> {
  await attachedTools(page).send('Runtime.setMaxCallStackSizeToCapture', { size: 0 })
}

export async function untilMarker(page: Page, name: string): Promise<number> {
  const time = await page.waitForFunction((marker) => probes.markers[marker], name, { polling: 100 })
  return (await time.jsonValue())!
}

export async function untilUncovered(page: Page): Promise<void> {
  await page.locator('.chat-row').first().waitFor()
  await page.locator('.boot-cover').waitFor({ state: 'detached' })
}

/** 0 when none took over 50 ms. */
export const longestTaskSince = (page: Page, since: number): Promise<number> =>
  page.evaluate(async (from) => {
    await probes.painted() // tasks are reported a little later
    const tasks = probes.longTasks.filter(({ startTime, duration }) => startTime + duration > from)
    return Math.max(0, ...tasks.map(({ duration }) => duration))
  }, since)

/** Tells how many milliseconds the page's main thread has worked so far. */
export async function mainThreadClock(page: Page): Promise<() => Promise<number>> {
  const tools = await page.context().newCDPSession(page)
  await tools.send('Performance.enable', { timeDomain: 'threadTicks' })
  return async () => {
    const { metrics } = await tools.send('Performance.getMetrics')
    return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000
  }
}

/** What the page's browser costs the machine, in all of its processes. */
export async function browserCost(page: Page) {
  const tools = await page.context().browser()!.newBrowserCDPSession()
  const sumOf = async (cost: (process: { id: number; cpuTime: number }) => number) =>
    (await tools.send('SystemInfo.getProcessInfo')).processInfo.reduce((sum, process) => sum + cost(process), 0)
  return {
    /** Processor time so far, in milliseconds. */
    time: () => sumOf(({ cpuTime }) => cpuTime * 1000),
    /** How often a thread waited for something so far: each time the processor had to wake for it. */
    wakeUps: () => sumOf(({ id }) => wakeUpsOf(`/proc/${id}/task`)),
    /** Bytes that went to the disk so far. */
    written: () => sumOf(({ id }) => writtenBy(id)),
  }
}

/** Milliseconds of processor time a second, for all that the page's browser does while nobody does anything. */
export async function costAtRest(page: Page): Promise<() => Promise<number>> {
  const { time } = await browserCost(page)
  return async () => {
    const [before, began] = [await time(), performance.now()]
    await page.waitForTimeout(REST_MS)
    return ((await time()) - before) / ((performance.now() - began) / 1000)
  }
}

/** A browser of its own, with the least that a moving picture of this size could cost. */
export async function bareCanvas({ width, height } = { width: 1280, height: 800 }) {
  const browser = await chromium.launch(launchOptions())
  const page = await browser.newPage({ viewport: { width: 1280, height: 800 } })
  await page.setContent(`<canvas width="${width}" height="${height}"></canvas>`)
  await page.evaluate(() => {
    const pen = document.querySelector('canvas')!.getContext('2d')!
    setInterval(() => pen.clearRect(0, 0, pen.canvas.width, pen.canvas.height), 1000 / 30)
  })
  return { page, close: () => browser.close() }
}
export const BARE_CANVAS = 'a bare page whose canvas, as large as the window, is cleared 30 times a second'

export const writtenBy = (process: number): number =>
  Number(/^write_bytes: (\d+)/m.exec(readFileSync(`/proc/${process}/io`, 'utf8'))![1])

function wakeUpsOf(threads: string): number {
  let sum = 0
  for (const thread of readdirSync(threads)) {
    try {
      const status = readFileSync(`${threads}/${thread}/status`, 'utf8')
      sum += Number(/^voluntary_ctxt_switches:\s*(\d+)/m.exec(status)![1])
    } catch {
      // It has just ended.
    }
  }
  return sum
}

export const chatRow = (page: Page, name: string) =>
  page.locator('.chat-row', { has: page.getByText(name, { exact: true }) })
