import { readdirSync, readFileSync } from 'node:fs'
import { expect, test } from './support/journey'
import { signIn } from './support/signIn'

test.use({ build: 'product' })

/** The scripts of the program that hold these words. */
const scriptsWith = (words: string) =>
  readdirSync('dist/assets').filter(
    (name) => name.endsWith('.js') && readFileSync(`dist/assets/${name}`, 'utf8').includes(words),
  )

for (const viewport of [
  { width: 390, height: 844 },
  { width: 1280, height: 800 },
])
  test(`every part is within reach at ${viewport.width} × ${viewport.height}`, async ({ people }) => {
    const [anna, boris] = await people('anna', 'boris')
    const page = await anna.opens({ viewport })
    const oldServer = () => page.evaluate(() => localStorage.getItem('tremzor.channels.server'))
    const keepOldServer = () => page.evaluate(() => localStorage.setItem('tremzor.channels.server', 'old'))
    await keepOldServer()
    await signIn(page, anna)
    await expect(page.getByRole('button', { name: 'Сервисы', exact: true }).last()).toBeVisible()
    expect(await oldServer()).toBe('old')
    for (const name of ['Сервисы', 'Шаттл']) {
      await page.getByRole('button', { name, exact: true }).last().click()
      await expect(page.getByRole('heading', { name, exact: true })).toBeVisible()
    }
    expect(await oldServer()).toBeNull() // the cabins' first opening forgets it
    await keepOldServer()
    await page.getByRole('button', { name: 'Паспорт', exact: true }).click()
    await expect(page.getByRole('button', { name: 'Выйти' })).toBeVisible()
    await page.getByRole('button', { name: 'Чаты', exact: true }).click()
    await page.getByRole('button', { name: boris.name }).click()
    await expect(page.getByRole('region', { name: boris.name })).toBeVisible()
    // A phone gives the whole screen to the chat.
    await expect(page.getByRole('button', { name: 'Паспорт', exact: true })).toBeVisible({
      visible: viewport.width > 1000,
    })

    // The rooms of a household sleep: no name opens them, and nobody pays for them.
    for (const name of ['shuttle', 'domvara'])
      await page.evaluate((detail) => dispatchEvent(new CustomEvent('tremzor-open-screen', { detail })), name)
    await expect(page.getByRole('region', { name: boris.name })).toBeVisible()
    await page.evaluate(() => dispatchEvent(new CustomEvent('tremzor-open-rooms')))
    await expect(page.getByRole('heading', { name: 'Шаттл', exact: true })).toBeVisible()
    expect(await oldServer()).toBe('old') // once in each load of the page
    const loaded = await page.evaluate(() =>
      performance
        .getEntriesByType('resource')
        .map(({ name }) => name)
        .join(),
    )
    const asleep = ['Шаттл не запущен', 'Вы в каюте «', 'Плеером управляет только тремзор каюты.'].map(scriptsWith)
    expect(asleep.map(({ length }) => length)).toEqual([1, 1, 1])
    expect(new Set(asleep.flat()).size).toBe(3)
    for (const [script] of asleep) expect(loaded).not.toContain(script)
  })
