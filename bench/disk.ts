/*
 * Measures how many megabytes one side writes for a text and for a minute of shared places, and
 * projects both onto a whole day. aDay lets two people confirm each other's devices, exchange
 * texts and then show each other their places, while written takes the difference of a running
 * total around each part. The pauses between the parts decide which figure a late write falls
 * into, so their order matters. The results are held against fixed limits instead of a yardstick
 * measured beside them.
 */
import type { Page } from '@playwright/test'
import { confirmDevices } from '../e2e/support/devices'
import type { Person } from '../space/server'
import { boris, withBoris } from './callWindow'
import { anna, type Desk, type Program } from './desk'
import { browserCost, chatRow, untilUncovered, writtenBy } from './probes'
import { limitRow, type Row } from './row'

const MINUTE_MS = 60_000
const MINUTES = 3
const TEXTS = 20
/** What somebody does with the program on a day on which he moves about and talks. */
const DAY = { minutesOnMap: 8 * 60, texts: 200 }
const MB = 1024 * 1024

async function showPlace(page: Page, viewer: Person): Promise<void> {
  // Permission and position are set before the map opens, so the browser has an answer ready and
  // needn't ask.
  await page.context().grantPermissions(['geolocation'])
  await page.context().setGeolocation({ latitude: 55.75, longitude: 37.62 })
  await page.getByRole('button', { name: 'Меню: новый разговор' }).click()
  await page.getByRole('menuitem', { name: 'Карта' }).click()
  await page.getByRole('button', { name: 'Показывать моё место своим' }).click()
  await page.getByRole('checkbox', { name: viewer.name }).check()
  await page.getByRole('button', { name: 'Показывать этим людям' }).click()
  await page.getByRole('img', { name: 'GPS включён' }).waitFor()
  await page.getByRole('dialog').getByRole('button', { name: 'Закрыть', exact: true }).click()
}

async function write(from: Page, to: Page, text: string): Promise<void> {
  await from.getByRole('textbox', { name: 'Сообщение' }).fill(text)
  await from.keyboard.press('Enter')
  // hasText also matches parts of a message, so the texts must not contain one another. The full
  // stop in those of aDay sees to that: without it, number 1 would be found in number 10.
  await to.locator('[data-msg-key]', { hasText: text }).waitFor()
}

/** Megabytes that the program and its shell write meanwhile. */
async function written(page: Page, work: () => Promise<unknown>): Promise<number> {
  const browser = await browserCost(page)
  const soFar = async () => (await browser.written()) + writtenBy(process.pid) // the shell lives in this process
  const before = await soFar()
  await work()
  return ((await soFar()) - before) / MB
}

async function aDay({ page: here }: Program, there: Page) {
  await Promise.all([here, there].map(untilUncovered))
  await chatRow(here, boris.name).click()
  await chatRow(there, anna.name).click()
  // Each side writes once and confirms the devices, so that this is done before anything is
  // measured.
  for (const page of [here, there]) {
    await page.getByRole('textbox', { name: 'Сообщение' }).fill('Привет')
    await page.keyboard.press('Enter')
    await confirmDevices(page)
  }
  await here.waitForTimeout(MINUTE_MS / 2) // what came with the start is written
  const texts = await written(here, async () => {
    for (let n = 0; n < TEXTS; n++)
      await (n % 2 ? write(there, here, `Текст ${n}.`) : write(here, there, `Текст ${n}.`))
    // Still inside the measured work, so that what is saved with a delay after the last text
    // counts for the texts.
    await here.waitForTimeout(MINUTE_MS / 4)
  })
  await showPlace(here, boris)
  await showPlace(there, anna)
  // Keeps the writes caused by switching the places on out of the minutes measured next.
  await here.waitForTimeout(MINUTE_MS / 4)
  const places = await written(here, () => here.waitForTimeout(MINUTES * MINUTE_MS))
  // Of the 20 texts this side writes ten and reads ten, so the figure is a mean of both: 60 MB in
  // all would be 3 MB a text.
  return { text: texts / TEXTS, minute: places / MINUTES }
}

/** Whatever is saved wears the disk, and all keys are saved together. */
export async function disk(desk: Desk): Promise<Row[]> {
  const { text, minute } = await desk.measure(async ({ space, run }) => {
    await space.addPeople([anna, boris])
    return withBoris(space, (there) => run((program) => aDay(program, there)))
  })
  // The limits below fit together: 480 minutes at 12 MB and 200 texts at 12 MB are 8160 MB, or
  // 7.97 GB, just under the 8 allowed for the day.
  const gigabytes = (minute * DAY.minutesOnMap + text * DAY.texts) / 1024
  return [
    limitRow('shares places with a friend: what a minute writes to the disk', minute, 'MB', 12),
    limitRow('writes and reads texts: what each of them writes', text, 'MB', 12),
    limitRow('so a day with eight hours on the map and 200 texts writes', gigabytes, 'GB', 8),
  ]
}
