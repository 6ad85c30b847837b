import { readFile } from 'node:fs/promises'
import type { Page } from '@playwright/test'
import { unzipSync } from 'fflate'
import { chooseBackup, saveBackup } from './support/backup'
import { expect, test } from './support/journey'
import { mortalBrowser } from './support/mortalBrowser'
import { enterAccount, signIn, untilRemembered } from './support/signIn'

const openNotes = (page: Page) => page.getByRole('button', { name: 'Dodizo' }).first().click()
const textOf = (page: Page) => page.getByRole('textbox', { name: 'Текст заметки' })
const titleOf = (page: Page) => page.getByRole('textbox', { name: 'Название заметки' })
const saved = (page: Page) => expect(page.getByText('Сохранено на устройстве')).toBeVisible()

/** Writes what the keyboard would, with the list of links at each bracket. A double click makes one note, too. */
async function writeNote(page: Page, title: string, text: string) {
  await page.getByRole('button', { name: 'Новая', exact: true }).dblclick()
  await expect(titleOf(page)).toBeFocused()
  await page.keyboard.type(title)
  await page.keyboard.press('Enter')
  await page.keyboard.insertText(text)
}

const storeNotes = (page: Page, account: string, notes: object[]) =>
  page.evaluate(([key, vault]) => localStorage.setItem(key, vault), [
    `tremzor.zozazud.v1:${account}`,
    JSON.stringify({ v: 1, notes, trash: [] }),
  ] as const)

test('thoughts link to each other, come from files and leave as files', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens()
  await page.evaluate(() => Reflect.deleteProperty(window, 'showSaveFilePicker'))
  await signIn(page, anna)
  await openNotes(page)
  await expect(page.getByText('Здесь начнётся ваша следующая идея.')).toBeVisible()

  await writeNote(page, 'Полёт', 'Сначала `[[Пл]]`, потом [[Пл')
  await expect(page.getByRole('option', { name: 'Создать «Пл» и связать' })).toBeVisible()
  await page.keyboard.press('Enter')
  await expect(textOf(page)).toHaveValue('Сначала `[[Пл]]`, потом [[Пл]]')
  for (let step = 0; step < 5 && (await textOf(page).inputValue()); step++) await page.keyboard.press('ControlOrMeta+z')
  await expect(textOf(page)).toHaveValue('') // what was written before the link can be taken back, too
  for (let step = 0; step < 5; step++) await page.keyboard.press('ControlOrMeta+Shift+z')
  await expect(textOf(page)).toHaveValue('Сначала `[[Пл]]`, потом [[Пл]]')
  await page.getByRole('button', { name: 'Пл', exact: true }).click()
  await titleOf(page).fill('План')
  await page.keyboard.press('Tab')
  await page.keyboard.press('ControlOrMeta+z')
  await expect(titleOf(page)).toHaveValue('План') // in the text the keys take back what was typed there
  await page.getByRole('button', { name: 'Связи', exact: true }).click()
  await expect(page.getByText('Ссылаются сюда 1')).toBeVisible()
  await page.getByRole('complementary').getByRole('button', { name: 'Полёт' }).click()
  await expect(textOf(page)).toHaveValue('Сначала `[[Пл]]`, потом [[План]]')
  await page.getByRole('button', { name: 'Чаты', exact: true }).click()
  await openNotes(page)
  await expect(titleOf(page)).toHaveValue('Полёт') // he comes back to what he was writing

  await page.getByRole('button', { name: 'Импорт Markdown' }).click()
  await page.getByLabel('Файлы Markdown').setInputFiles([
    { name: 'Из окна.md', mimeType: 'text/markdown', buffer: Buffer.from('раз\r\nдва\r\nтри') },
    { name: 'Старая.md', mimeType: 'text/markdown', buffer: Buffer.from([0xcf, 0xf0, 0xe8, 0xe2, 0xe5, 0xf2]) },
  ])
  await expect(page.getByText('Новые: 1 · Найдены папки: 0 · Уже есть: 0')).toBeVisible()
  await expect(page.getByText('Старая.md · Формат не поддерживается')).toBeVisible()
  await page.getByRole('button', { name: 'Применить импорт' }).click()
  await expect(page.getByRole('region', { name: 'Импорт Markdown' })).toBeHidden()
  await page.getByRole('button', { name: /^Из окна/ }).click()
  await textOf(page).evaluate((area: HTMLTextAreaElement) => area.setSelectionRange(7, 7))
  await page.getByRole('button', { name: 'Связать', exact: true }).click()
  await page.getByRole('option', { name: 'План' }).click()
  await expect(textOf(page)).toHaveValue('раз\nдва [[План]]\nтри')
  await saved(page)

  await page.getByRole('button', { name: 'Выгрузить' }).click()
  const download = page.waitForEvent('download')
  await page.getByRole('button', { name: 'Архив .zip' }).click()
  const files = unzipSync(await readFile(await (await download).path()))
  expect(Object.keys(files).toSorted()).toEqual(['Из окна.md', 'План.md', 'Полёт.md'])
  expect(new TextDecoder().decode(files['Полёт.md'])).toContain('потом [[План.md]]')

  await page.getByRole('button', { name: 'Граф' }).click()
  await page
    .getByRole('button', { name: /^План 3/ })
    .first()
    .click()
  await page.getByRole('button', { name: /← Полёт/ }).click()
  await expect(textOf(page)).toBeFocused()
  expect(await page.evaluate(() => getSelection()!.toString())).toBe('[[План]]')

  await page.setViewportSize({ width: 640, height: 400 }) // a page at twice its size
  await expect.poll(async () => (await titleOf(page).boundingBox())?.height).toBeGreaterThan(28)
})

test('a long note is found as it was left, also where its list had hidden it', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens()
  await signIn(page, anna)
  await storeNotes(page, anna.jid, [
    { id: 'long', title: 'Диссертация', body: 'Глава о сороках.\n'.repeat(1000), updated: 2 },
    { id: 'short', title: 'Короткая', body: 'раз', updated: 1 },
  ])
  await openNotes(page)
  await textOf(page).evaluate((area: HTMLTextAreaElement) => {
    area.setSelectionRange(9000, 9000)
    area.scrollTo(0, 6000)
  })
  const place = () => textOf(page).evaluate((area: HTMLTextAreaElement) => [area.selectionStart, area.scrollTop])
  const row = (name: RegExp) => page.getByRole('region', { name: 'Проводник заметок' }).getByRole('button', { name })
  await row(/^Короткая/).click()
  await expect.poll(place).toEqual([0, 0])
  await row(/^Диссертация/).click()
  await expect.poll(place).toEqual([9000, 6000])

  await page.setViewportSize({ width: 700, height: 600 })
  await page.getByRole('button', { name: 'К заметкам' }).click()
  await row(/^Короткая/).click()
  await page.getByRole('button', { name: 'К заметкам' }).click()
  await page.getByRole('button', { name: 'Чаты', exact: true }).click()
  await page.getByRole('button', { name: 'Сервисы' }).click()
  await openNotes(page)
  await row(/^Диссертация/).click()
  await expect.poll(place).toEqual([9000, 6000])
  await page.getByRole('button', { name: 'К заметкам' }).click()
  await row(/^Диссертация/).press('Enter')
  await expect(textOf(page)).toBeFocused()
  expect((await place())[0]).toBe(9000) // the keyboard goes on there
})

test('above a long list its tags stay in view, and it goes on before one has reached its end', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens()
  await signIn(page, anna)
  const notes = Array.from({ length: 120 }, (_, n) => ({ id: `n${n}`, title: `Запись ${n}`, body: '#дом', updated: n }))
  await storeNotes(page, anna.jid, notes)
  await openNotes(page)
  const rows = page.locator('.notes-hits li')
  await expect(rows.first()).toBeVisible()
  const before = await rows.count()
  const list = page.getByRole('region', { name: 'Проводник заметок' })
  await list.evaluate((area) => area.scrollTo(0, area.scrollHeight - area.clientHeight - 300))
  await expect.poll(() => rows.count()).toBeGreaterThan(before)
  await page.getByRole('button', { name: 'Метка дом, заметок: 120' }).click()
  await expect(page.getByRole('searchbox', { name: 'Поиск заметок' })).toHaveValue('#дом')
})

test('one window writes, the other follows; when both wrote, both texts stay', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens()
  await signIn(page, anna)
  await untilRemembered(page)
  await openNotes(page)
  await writeNote(page, 'Общая', `${'строка\n'.repeat(80)}[[Но`)
  await expect(page.getByRole('option', { name: 'Создать «Но» и связать' })).toBeInViewport({ ratio: 1 })
  await textOf(page).fill('первая строка')
  await saved(page)

  const second = await page.context().newPage()
  await second.goto(page.url())
  await openNotes(second)
  await expect(second.getByText('Заметки открыты для записи в другом окне')).toBeVisible()
  await expect(textOf(second)).not.toBeEditable()
  await textOf(page).fill('вторая строка')
  await expect(textOf(second)).toHaveValue('вторая строка')
  test.skip(Boolean(process.env.FULL), 'the rest is about what lies in local storage')

  // A program that takes no lock writes in between.
  await textOf(page).fill('наш текст')
  await second.evaluate(() => {
    const key = Object.keys(localStorage).find((name) => name.startsWith('tremzor.zozazud.v1:'))!
    const vault = JSON.parse(localStorage.getItem(key)!) as { notes: { body: string; updated: number }[] }
    Object.assign(vault.notes[0]!, { body: 'чужой текст', updated: Date.now() + 60_000 })
    localStorage.setItem(key, JSON.stringify(vault))
  })
  await expect(page.getByText('Черновик только в этом окне')).toBeVisible()
  await page.getByRole('button', { name: 'Повторить запись' }).click()
  await saved(page)
  await expect(page.getByRole('button', { name: /^Общая чужой текст/ })).toBeVisible()
  await expect(page.getByRole('button', { name: /^Общая \(конфликт\) наш текст/ })).toBeVisible()

  await page.close()
  const writers = () =>
    second.evaluate(async () => {
      const { held = [] } = await navigator.locks.query()
      return held.filter(({ name }) => name?.startsWith('tremzorchat-zozazud-writer:')).length
    })
  await expect.poll(writers).toBe(0) // the browser takes a moment to give the lock of a closed window back
  await second.getByRole('button', { name: 'Разрешить запись' }).click()
  await expect(textOf(second)).toBeEditable()
})

test('notes outlive the death of the browser and a wiped local storage', async ({
  people,
  launchOptions,
  pageAddress,
}) => {
  test.slow() // two starts of a browser
  const [anna] = await people('anna')
  const browser = mortalBrowser(launchOptions, pageAddress)
  const first = await browser.starts()
  await signIn(first.page, anna)
  await untilRemembered(first.page)
  await openNotes(first.page)
  await first.page.getByRole('button', { name: 'Импорт Markdown' }).click()
  const years = `${'летопись '.repeat(60)}\n`.repeat(4000)
  const long = { name: 'Годы.md', mimeType: 'text/markdown', buffer: Buffer.from(years) }
  await first.page.getByLabel('Файлы Markdown').setInputFiles([long])
  await first.page.getByRole('button', { name: 'Применить импорт' }).click()
  await saved(first.page)
  await writeNote(first.page, 'Сегодня', 'Последние слова')
  await first.page.reload()
  await first.page.waitForTimeout(1000) // what counts as written is on the disk a second later
  await browser.dies(first.context)

  const second = await browser.starts()
  await openNotes(second.page)
  await second.page.getByRole('button', { name: /^Сегодня Последние слова/ }).click()
  await expect(textOf(second.page)).toHaveValue('Последние слова')
  await second.page.evaluate(() => localStorage.clear())
  await second.page.reload()
  await enterAccount(second.page, anna) // the keys are in the database, too
  await openNotes(second.page)
  await expect(second.page.getByRole('button', { name: /^Сегодня Последние слова/ })).toHaveCount(1)
  await second.page.getByRole('button', { name: /^Годы/ }).click()
  await expect(textOf(second.page)).toHaveValue(years)
  await browser.ends(second.context)
})

/** The passport takes the place of the notes. */
async function inEncryptionSettings<T>(page: Page, work: () => Promise<T>): Promise<T> {
  await page.getByRole('button', { name: 'Паспорт' }).click()
  await page.getByRole('button', { name: 'Параметры' }).click()
  const sections = page.getByRole('navigation', { name: 'Разделы параметров' })
  await sections.getByRole('button', { name: 'Шифрование' }).click()
  const result = await work()
  await page.getByRole('button', { name: 'Закрыть', exact: true }).last().click()
  return result
}

test('a backup carries the notes, and of one that was deleted elsewhere the newest text', async ({ people }) => {
  test.slow() // two browsers, one after the other
  const [anna] = await people('anna')
  const here = await anna.opens()
  await signIn(here, anna)
  await untilRemembered(here)
  await openNotes(here)
  await writeNote(here, 'Полёт', 'старый текст')
  await saved(here)
  await here.reload()
  const before = await inEncryptionSettings(here, () => saveBackup(here)) // nobody opened the notes since
  await openNotes(here)
  await textOf(here).fill('новый текст')
  await saved(here)
  const after = await inEncryptionSettings(here, () => saveBackup(here))
  await here.context().close()

  const there = await anna.opens()
  await enterAccount(there, anna)
  await there.getByRole('button', { name: 'Восстановить из файла' }).click()
  await chooseBackup(there, before)
  await expect(there.getByText('Ключ восстановлен')).toBeVisible()
  await openNotes(there)
  await expect(textOf(there)).toHaveValue('старый текст')
  await there.getByRole('button', { name: 'В корзину' }).click()
  await there.getByRole('alert').getByRole('button', { name: 'Вернуть' }).click() // he had meant something else
  await expect(textOf(there)).toHaveValue('старый текст')
  await there.getByRole('button', { name: 'В корзину' }).click()
  await saved(there)
  await inEncryptionSettings(there, async () => {
    await there.getByRole('button', { name: 'Восстановить из файла' }).click()
    await chooseBackup(there, after)
    await expect(there.getByText(/^Ключ и история на месте.*лежат в корзине/)).toBeVisible()
  })
  await openNotes(there)
  await there.getByRole('button', { name: 'Корзина · 2' }).click()
  const newest = there.getByRole('listitem').filter({ hasText: 'Полёт (конфликт)' })
  await newest.getByRole('button', { name: 'Вернуть' }).click()
  await expect(textOf(there)).toHaveValue('новый текст')
})
