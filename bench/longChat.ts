/*
 * Compares the use of a chat with 10,000 messages with that of one with 100 in the same account.
 * Both are stored once and then visited in turns. A visit takes its figures on one page in a fixed
 * order: opening, memory, typing, scrolling back, typing again, and last the colour drag, since
 * each step changes what an earlier one would have measured. The key press timing is also used by
 * the bench of the notes.
 */
import type { CDPSession, Page } from '@playwright/test'
import type { Desk } from './desk'
import { chatRow, longestTaskSince, mainThreadClock, untilUncovered } from './probes'
import { longestTaskRow, median, ratioRow, type Row, RUNS } from './row'
import { NEWEST_TEXT, storeChats } from './storedChats'

/**
 * One copy has 56 characters, so two make 112, cut to 100. A figure from keyTime is therefore the
 * median of a hundred presses.
 */
const TYPED = 'съешь же ещё этих мягких французских булок да выпей чаю '.repeat(2).slice(0, 100)
const LENGTHS = { long: 10_000, short: 100 }
const SCROLLED_ROWS = 1000
const WHEEL_PX = 400

interface Figures {
  firstScreen: number
  memory: number
  key: number
  keyAfterScroll: number
  longestTask: number
  recolouring: number
}

/** From the click until the newest text is painted. */
const openChat = (page: Page, name: string) =>
  chatRow(page, name).evaluate(async (row: HTMLElement, newest) => {
    // The text can be in the document before it is drawn. With contentVisibilityAuto, an element
    // whose rendering the browser skips under content-visibility: auto counts as hidden, so the
    // clock runs on until the last message is really rendered.
    const isShown = () => {
      const last = [...document.querySelectorAll('[data-msg-key]')].at(-1)
      return Boolean(
        last?.textContent.includes(newest) && last.firstElementChild?.checkVisibility({ contentVisibilityAuto: true }),
      )
    }
    await probes.painted() // at the same point between two frames each time
    const started = performance.now()
    row.click()
    return (await probes.paintedWith(isShown)) - started
  }, NEWEST_TEXT)

/** Megabytes of the script's objects and of the page's elements. */
async function memoryOf(tools: CDPSession): Promise<number> {
  // Some garbage, such as what a finalizer still holds, goes only in a later collection, so one
  // round could leave a figure too high.
  for (let n = 0; n < 3; n++) await tools.send('HeapProfiler.collectGarbage')
  const { usedSize, embedderHeapUsedSize, backingStorageSize } = await tools.send('Runtime.getHeapUsage')
  return (usedSize + embedderHeapUsedSize + backingStorageSize) / 1e6
}

/** All that the main thread does from a key press until its letter is painted; the median. */
export async function keyTime(page: Page, tools: CDPSession, name = 'Сообщение'): Promise<number> {
  const field = page.getByRole('textbox', { name })
  // The check at the end compares the whole content, so text left from an earlier call would make
  // it throw.
  await field.clear()
  const mainThreadTime = await mainThreadClock(page)
  const times: number[] = []
  for (const text of TYPED) {
    const before = await mainThreadTime()
    await tools.send('Input.dispatchKeyEvent', { type: 'keyDown', key: text, text })
    await tools.send('Input.dispatchKeyEvent', { type: 'keyUp', key: text })
    await tools.send('Runtime.evaluate', { expression: 'probes.painted()', awaitPromise: true })
    // This counts work, not waiting: if the clock goes from 812 to 815.5, the letter cost 3.5 ms,
    // however long its frame took to come.
    times.push((await mainThreadTime()) - before)
  }
  if ((await field.inputValue()) !== TYPED) throw new Error('The keys did not reach the field')
  return median(times)
}

/** With the wheel, a turn each frame. */
async function scrollBack(page: Page, rows: number): Promise<void> {
  await page.getByRole('log').hover()
  const oldestDrawn = () => Number(/Запись (\d+)/.exec(document.querySelector('[data-msg-key]')!.textContent)![1])
  // The number in the first drawn message tells how far back the list has come. It is read once
  // for ten turns. For 1,000 rows up to 1,010 turns are sent before the error, for 100 rows up to
  // 110.
  for (let turns = 0; (await page.evaluate(oldestDrawn)) < rows; turns += 10) {
    if (turns > rows) throw new Error('The chat does not scroll back')
    for (let n = 0; n < 10; n++) await page.mouse.wheel(0, -WHEEL_PX)
  }
}

/** A colour is dragged for a second in the settings over the chat; the whole window follows. */
async function dragColour(page: Page): Promise<number> {
  await page.getByRole('button', { name: 'Настройки шифрования' }).click()
  await page.getByRole('button', { name: 'Облик' }).click()
  const colour = page.locator('input[type="color"]').first()
  await colour.waitFor()
  await page.waitForTimeout(500) // the section's own fonts come
  const since = await page.evaluate(() => performance.now())
  await colour.evaluate(async (field: HTMLInputElement) => {
    // React puts its own value property on the field and ignores an input event when the value it
    // has noted is unchanged. The prototype's setter goes past that note, so each event counts as
    // a change.
    const value = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!
    for (let step = 0; step < 60; step++) {
      // The steps run from #802000 to #bb96b1. No channel overflows into the next, so there are
      // always six digits.
      value.set!.call(field, `#${(0x802000 + step * 0x010203).toString(16)}`)
      field.dispatchEvent(new Event('input', { bubbles: true }))
      await new Promise(requestAnimationFrame)
    }
  })
  return longestTaskSince(page, since)
}

const visit = (desk: Desk, name: keyof typeof LENGTHS): Promise<Figures> =>
  desk.measure(({ run }) =>
    run(async ({ page }) => {
      const tools = await page.context().newCDPSession(page)
      await untilUncovered(page)
      const firstScreen = await openChat(page, name)
      await page.waitForTimeout(700) // it is marked as read, and the archive is asked
      const memory = await memoryOf(tools)
      // Taken after the garbage collections, so that their long tasks don't count as those of
      // typing and scrolling.
      const since = await page.evaluate(() => performance.now())
      const key = await keyTime(page, tools)
      await scrollBack(page, Math.min(SCROLLED_ROWS, LENGTHS[name]))
      const keyAfterScroll = await keyTime(page, tools)
      const longestTask = await longestTaskSince(page, since)
      // The drag comes last because it opens the settings over the chat. The longest task has been
      // read by then, and the drag starts a period of its own.
      return { firstScreen, memory, key, keyAfterScroll, longestTask, recolouring: await dragColour(page) }
    }),
  )

/** A chat of years beside a young one, in the same account. */
export async function longChat(desk: Desk): Promise<Row[]> {
  const stored = await desk.prepare((sitting) => storeChats(sitting, LENGTHS))
  const long: Figures[] = []
  const short: Figures[] = []
  // In turns, so that a machine that slows down over time burdens both chats alike.
  for (let run = 0; run < RUNS; run++) {
    long.push(await visit(stored, 'long'))
    short.push(await visit(stored, 'short'))
  }
  const row = (what: string, figure: keyof Figures, unit: string, most: number) =>
    ratioRow(
      { what, beside: 'a chat with 100', unit, most },
      long.map((figures) => figures[figure]),
      short.map((figures) => figures[figure]),
    )
  return [
    row('opens a chat with 10,000 messages: the first screen', 'firstScreen', 'ms', 1.5),
    row('memory of the page then, after garbage collection', 'memory', 'MB', 1.5),
    row('types in that chat: a key press, the median of 100', 'key', 'ms', 1.2),
    row('the same after scrolling back through 1,000 messages', 'keyAfterScroll', 'ms', 1.2),
    longestTaskRow(
      'the longest task while typing and scrolling',
      long.map((figures) => figures.longestTask),
      50,
    ),
    longestTaskRow(
      'the longest task while a colour is dragged in the settings over that chat',
      long.map((figures) => figures.recolouring),
      100,
    ),
  ]
}
