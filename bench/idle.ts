import type { Page } from '@playwright/test'
import type { Desk } from './desk'
import { median, ratioRow, type Row } from './row'

const RUNS = 5
const SPAN_MS = 4000

async function busyTime(page: Page): Promise<number> {
  const tools = await page.context().newCDPSession(page)
  await tools.send('Performance.enable')
  const taken = async () =>
    (await tools.send('Performance.getMetrics')).metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000
  const before = await taken()
  await page.waitForTimeout(SPAN_MS)
  const time = (await taken()) - before
  await tools.detach()
  return time
}

/** Leaves the program open where its sky moves. */
export async function idle(desk: Desk): Promise<Row[]> {
  const { page, shell, close } = await desk.open(desk.folderWith({}))
  await page.locator('.boot-cover').waitFor({ state: 'detached', timeout: 60_000 })
  await page.getByRole('button', { name: 'Шаттл' }).click() // the sky alone: the passport has its planet too
  await page.locator('.workspace-backdrop').waitFor()
  const { width, height } = await page.evaluate(() => {
    const counter = Object.assign(window, { frames: 0 })
    // A worker draws the sky: for each frame the page posts it a number, the seconds since the last one.
    const post = Reflect.get(MessagePort.prototype, 'postMessage') as (message: unknown) => void
    MessagePort.prototype.postMessage = function (...message: [unknown]) {
      if (typeof message[0] === 'number') counter.frames++
      post.apply(this, message)
    }
    const sky = document.querySelector('.workspace-backdrop')!
    return { width: sky.clientWidth, height: sky.clientHeight }
  })
  const frames = () => page.evaluate(() => (window as unknown as { frames: number }).frames)
  const [ours, bare]: [number[], number[]] = [[], []]
  const other = await page.context().newPage()
  for (let run = 0; run < RUNS; run++) {
    await page.bringToFront()
    const before = await frames()
    ours.push(await busyTime(page))
    const rate = ((await frames()) - before) / (SPAN_MS / 1000)
    await other.bringToFront()
    await other.setContent(`<canvas width="${width}" height="${height}"></canvas>`)
    await other.evaluate((fps) => {
      const pen = document.querySelector('canvas')!.getContext('2d')!
      let last = 0
      const step = (now: number) => {
        requestAnimationFrame(step)
        if (now - last < 1000 / fps - 1) return
        last = now
        pen.clearRect(0, 0, pen.canvas.width, pen.canvas.height)
      }
      requestAnimationFrame(step)
    }, rate)
    bare.push(await busyTime(other))
  }
  await page.bringToFront()
  shell.tell('windowMode', 'hidden')
  await page.waitForTimeout(500)
  const before = await frames()
  await page.waitForTimeout(1000)
  const hidden = (await frames()) - before
  await close()
  const beside = 'a bare canvas of that size, cleared as often'
  return [
    ratioRow(
      { what: 'leaves it open, idle, with the moving sky', beside, unit: `ms in ${SPAN_MS / 1000} s`, most: 2 },
      ours,
      bare,
    ),
    {
      what: 'frames drawn while the window is hidden',
      beside: '',
      measured: `${median([hidden])}`,
      goal: 'none',
      reached: hidden === 0,
    },
  ]
}
