import type { Page } from '@playwright/test'
import { annasAddress, type Desk } from './desk'
import { keyTime } from './longChat'
import { longestTaskSince, untilUncovered } from './probes'
import { longestTaskRow, ratioRow, type Row, RUNS } from './row'

const FOLDERS = 40
const WORDS = 'съешь же ещё этих мягких французских булок да выпей чаю '

interface Figures {
  opened: number
  key: number
  longestTask: number
}

/** Every note leads to the next one, and all to the first. */
const notesOf = (count: number) =>
  Array.from({ length: count }, (_, n) => ({
    id: `note-${n}`,
    title: `Запись ${n}`,
    body: `${WORDS.repeat(2)}[[Запись ${(n + 1) % count}]] [[Запись 0]] #дело${n % 30}`,
    updated: 1_760_000_000_000 + n,
    folder: `Папка ${n % FOLDERS}`,
  }))

/** From the click on the service until its list stands. */
const openNotes = (page: Page) =>
  page
    .getByRole('button', { name: 'Dodizo' })
    .first()
    .evaluate(async (button: HTMLElement) => {
      await probes.painted()
      const started = performance.now()
      button.click()
      return (await probes.paintedWith(() => document.querySelector('.notes-hits li') !== null)) - started
    })

const visit = (desk: Desk): Promise<Figures> =>
  desk.measure(({ run }) =>
    run(async ({ page }) => {
      const tools = await page.context().newCDPSession(page)
      await untilUncovered(page)
      const opened = await openNotes(page)
      await page.locator('.notes-hits li button').first().click()
      const text = page.getByRole('textbox', { name: 'Текст заметки' })
      await text.waitFor()
      const since = await page.evaluate(() => performance.now())
      const key = await keyTime(page, tools, 'Текст заметки')
      // Looked for all over the page, the words would take longer tasks than the notes do.
      await page.locator('.notes-save', { hasText: 'Сохранено на устройстве' }).waitFor()
      await page.getByRole('searchbox', { name: 'Поиск заметок' }).pressSequentially('булок', { delay: 60 })
      await page.locator('.notes-count', { hasText: 'Найдено: ' }).waitFor()
      return { opened, key, longestTask: await longestTaskSince(page, since) }
    }),
  )

/** The notes of ten years beside those of a month. */
export async function manyNotes(desk: Desk): Promise<Row[]> {
  const withNotes = (count: number) =>
    desk.prepare(({ run }) =>
      run(async ({ page }) => {
        await untilUncovered(page)
        const vault = JSON.stringify({ v: 1, notes: notesOf(count), trash: [] })
        await page.evaluate(
          ([account, text]) => localStorage.setItem(`tremzor.zozazud.v1:${account}`, text!),
          [annasAddress, vault],
        )
        // The first save moves long vaults into the database, the second one takes them out of local storage: once in
        // a lifetime, and not in the measured runs.
        await openNotes(page)
        await page.locator('.notes-hits li button').first().click()
        for (let save = 0; save < 2; save++) {
          await page.getByRole('textbox', { name: 'Текст заметки' }).press('End')
          await page.keyboard.type('!')
          await page.getByText('Сохранено на устройстве').waitFor()
          await page.waitForTimeout(2000)
        }
      }),
    )
  const [years, month] = [await withNotes(10_000), await withNotes(100)]
  const many: Figures[] = []
  const few: Figures[] = []
  for (let run = 0; run < RUNS; run++) {
    many.push(await visit(years))
    few.push(await visit(month))
  }
  const row = (what: string, figure: 'opened' | 'key', most: number) =>
    ratioRow(
      { what, beside: 'notes of a month: 100', unit: 'ms', most },
      many.map((figures) => figures[figure]),
      few.map((figures) => figures[figure]),
    )
  return [
    row('opens 10,000 notes: until the list stands', 'opened', 3),
    row('writes in one of them: a key press, the median of 100', 'key', 1.2),
    longestTaskRow(
      'the longest task while writing, saving and searching',
      many.map((figures) => figures.longestTask),
      50,
    ),
  ]
}
