import { expect, type Locator, type Page } from '@playwright/test'
import type { Person } from '../../space/server'

/* What people do in the section of the cabins. */

export const says = (page: Page, text: string | RegExp) => expect(page.getByText(text).last()).toBeVisible()

export const openSection = (page: Page) => page.getByRole('button', { name: 'Шаттл', exact: true }).click()

export const cabinsOf = (page: Page): Locator => page.getByRole('list', { name: 'Каюты' }).getByRole('button')
export const rowOf = (page: Page, name: string): Locator => cabinsOf(page).filter({ hasText: name })

/** Fills in the form of a new cabin, for oneself and these people. */
export async function describeCabin(page: Page, name: string, guests: readonly Person[]): Promise<void> {
  await page.getByRole('button', { name: 'Новая каюта' }).click()
  await page.getByLabel('Название').fill(name)
  await page.getByLabel('Пинкод').fill('47a29')
  if (guests.length > 0) {
    await page.getByRole('button', { name: 'Контакты' }).click()
    for (const guest of guests) await page.getByRole('checkbox', { name: guest.name }).check()
    await page.getByRole('button', { name: 'Готово' }).click()
  }
}

/** Impatient hands press twice. */
export async function createCabin(page: Page, name: string, guests: readonly Person[] = []): Promise<void> {
  await describeCabin(page, name, guests)
  await createDescribed(page, name)
}

/** Once the form is filled in. */
export async function createDescribed(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: 'Создать', exact: true }).dblclick()
  await expect(rowOf(page, name)).toContainText('вы здесь', { timeout: 30_000 })
}

async function accessOf(page: Page, guest: Person): Promise<Locator> {
  await page.getByRole('button', { name: 'Ещё о каюте' }).click()
  await page.getByRole('button', { name: 'Кто видит каюту' }).click()
  return page.getByRole('checkbox', { name: guest.name })
}

/** Lets somebody into the cabin that the page shows. */
export async function giveAccess(page: Page, guest: Person): Promise<void> {
  await (await accessOf(page, guest)).check()
  await page.getByRole('button', { name: 'Готово' }).click()
}

/** Takes it away again. */
export async function endAccess(page: Page, guest: Person): Promise<void> {
  const access = await accessOf(page, guest)
  await expect(access).toBeChecked() // what isn't ticked yet would count as taken away
  await access.uncheck()
}

export async function removeCabin(page: Page, name: string): Promise<void> {
  await rowOf(page, name).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Удалить каюту' }).click()
  await says(page, `Удалить каюту «${name}» у всех? Вернуть нельзя.`)
  await page.getByRole('button', { name: 'Удалить', exact: true }).click()
  await says(page, 'Каюта удалена')
}
