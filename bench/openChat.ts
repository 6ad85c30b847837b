/*
 * Measures an open chat, first at rest and then while somebody types. At rest, the processor time
 * of the whole browser is taken for a chat with a waiting text and for one without, and the latter
 * is also set against a bare canvas in a browser of its own. For typing, the work per letter is
 * set against a plain text field. All of it happens in one run of the program, with the rest
 * before the typing.
 */
import type { Page } from '@playwright/test'
import { anna, type Desk, type Program } from './desk'
import { bareCanvas, chatRow, costAtRest, mainThreadClock, untilUncovered } from './probes'
import { median, ratioRow, type Row, RUNS } from './row'

const SETTLES_MS = 1500
const TYPED = 'съешь же ещё этих мягких французских булок'
/** Neither of them ever signed in: what is written to them waits for their keys. */
const [boris, vera] = ['boris', 'vera'].map((name) => ({ name, password: 'secret' })) as [typeof anna, typeof anna]

/** Opens it and lets go of everything. */
async function look(page: Page, name: string): Promise<void> {
  await chatRow(page, name).click()
  // Each chat has another saying, and the longer ones take more steps.
  await page.locator('.hint-track').evaluate((track) => {
    // Gives each saying the same pace: 320 steps in 16 seconds are 20 a second, one every 50 ms,
    // whatever its length.
    for (const { effect } of track.getAnimations()) effect!.updateTiming({ duration: 16_000, easing: 'steps(320)' })
  })
  // Takes the pointer off the row that was clicked, so that no hover effect there is measured.
  await page.mouse.move(0, 0)
  await page.waitForTimeout(SETTLES_MS)
}

/** In turns: a chat in which a text waits, and one without. */
async function rest(page: Page) {
  await chatRow(page, boris.name).click()
  await page.getByRole('textbox', { name: 'Сообщение' }).fill('Ты где?')
  // Boris has no keys yet, so the text can't go out. It stays in his chat as the waiting one,
  // which the loop below finds by its mark.
  await page.keyboard.press('Enter')
  await page.getByRole('dialog').waitFor() // it can't be encrypted yet
  await page.keyboard.press('Escape')
  const glassSize = (glass: HTMLElement) => ({ width: glass.clientWidth, height: glass.clientHeight })
  const bare = await bareCanvas(await page.locator('.liquid canvas').evaluate(glassSize))
  try {
    // The cost is summed over all processes of a browser. That is why the canvas needs a browser
    // of its own: in this one, its work would be part of both figures.
    const [ours, theirs] = [await costAtRest(page), await costAtRest(bare.page)]
    const [waiting, quiet, glass]: [number[], number[], number[]] = [[], [], []]
    for (let run = 0; run < RUNS; run++) {
      await look(page, boris.name)
      await page.getByRole('log').locator('.delivery-satellite').waitFor()
      waiting.push(await ours())
      await look(page, vera.name)
      // Both rest for the same four seconds, so other load on the machine meets them together. If
      // a browser uses 200 ms in that time, its figure is 50 ms a second.
      const [cost, least] = await Promise.all([ours(), theirs()])
      quiet.push(cost)
      glass.push(least)
    }
    return { waiting, quiet, glass }
  } finally {
    await bare.close()
  }
}

/** All that the main thread does for a letter until it is painted, in milliseconds; the median. */
async function workPerLetter(page: Page): Promise<number> {
  // Each letter waits for an animation frame, which a page in the background may not get.
  await page.bringToFront()
  // Found by its tag, so that the same code serves the program and the bare page. Playwright
  // throws if a page has more than one.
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
  // The next round types the same text again and compares the whole content.
  await field.clear()
  return median(times)
}

async function watch({ page }: Program) {
  await untilUncovered(page)
  const atRest = await rest(page)
  // Opened only after the measurements at rest, because it shares the program's browser and would
  // add to the cost there.
  const bare = await page.context().newPage()
  await bare.setContent('<textarea></textarea>')
  const [ours, theirs]: [number[], number[]] = [[], []]
  for (let run = 0; run < RUNS; run++) {
    ours.push(await workPerLetter(page))
    theirs.push(await workPerLetter(bare))
  }
  return { ...atRest, ours, theirs }
}

/** A chat is open: nobody does anything, and then somebody writes. */
export async function openChat(desk: Desk): Promise<Row[]> {
  // The quiet chat is used twice below: as the measure for the waiting one, and as the figure set
  // against the canvas.
  const { waiting, quiet, glass, ours, theirs } = await desk.measure(async ({ space, run }) => {
    await space.addPeople([anna, boris, vera])
    return run(watch)
  })
  const unit = 'ms a second'
  return [
    ratioRow(
      {
        what: 'leaves a chat open in which a text waits: processor time of the whole browser',
        beside: 'a chat without one',
        unit,
        most: 1.2,
      },
      waiting,
      quiet,
    ),
    ratioRow(
      {
        what: 'leaves a chat open in which nothing waits: the same',
        beside: "a bare page whose canvas, as large as the passport's glass, is cleared 30 times a second",
        unit,
        most: 2.2,
      },
      quiet,
      glass,
    ),
    ratioRow(
      { what: 'writes there: main-thread time for each letter', beside: 'a bare text field', unit: 'ms', most: 4 },
      ours,
      theirs,
    ),
  ]
}
