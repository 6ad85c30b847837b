import { expect, test } from './support/journey'
import { signIn } from './support/signIn'

test.use({ build: 'product' })

for (const viewport of [
  { width: 390, height: 844 },
  { width: 1280, height: 800 },
])
  test(`every part is within reach at ${viewport.width} × ${viewport.height}`, async ({ people }) => {
    const [anna, boris] = await people('anna', 'boris')
    const page = await anna.opens({ viewport })
    await signIn(page, anna)
    for (const name of ['Сервисы', 'Шаттл']) {
      await page.getByRole('button', { name, exact: true }).last().click()
      await expect(page.getByRole('heading', { name, exact: true })).toBeVisible()
    }
    await page.getByRole('button', { name: 'Паспорт', exact: true }).click()
    await expect(page.getByRole('button', { name: 'Выйти' })).toBeVisible()
    await page.getByRole('button', { name: 'Чаты', exact: true }).click()
    await page.getByRole('button', { name: boris.name }).click()
    await expect(page.getByRole('region', { name: boris.name })).toBeVisible()
    // A phone gives the whole screen to the chat.
    await expect(page.getByRole('button', { name: 'Паспорт', exact: true })).toBeVisible({
      visible: viewport.width > 1000,
    })
  })
