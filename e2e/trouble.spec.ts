import { expect, test } from './support/journey'
import { signIn, untilRemembered } from './support/signIn'

test('a second tab says that the keys are open in the first one', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens({ viewport: { width: 1280, height: 800 } })
  await signIn(page, anna)
  await untilRemembered(page)
  const second = await page.context().newPage()
  await second.goto(page.url())
  await second.getByRole('button', { name: 'Нужно ваше действие, паспорт' }).click()
  await second.getByRole('button', { name: 'Нужно ваше действие', exact: true }).click()
  await expect(second.getByRole('region', { name: 'Диагностика' })).toContainText(
    'Шифрование открыто в другой вкладке. Закройте её и войдите снова.',
  )
})
