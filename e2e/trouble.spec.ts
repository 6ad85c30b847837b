import { expect, test } from './support/journey'
import { signIn, untilRemembered } from './support/signIn'

test('the program says what is wrong: hosts abroad that are blocked, and keys that are open in another tab', async ({
  people,
}) => {
  test.slow() // two pages
  const [anna] = await people('anna')
  const page = await anna.opens({ viewport: { width: 1280, height: 800 } })
  await signIn(page, anna)
  await untilRemembered(page)
  await page.getByRole('button', { name: /паспорт$/ }).click()
  await page.getByRole('button', { name: 'Параметры' }).click()
  await page.getByRole('button', { name: 'Замерить' }).click()
  await expect(page.getByText('🟢 Заграница открыта.')).toBeVisible()
  await page.route('**/abroad/**', (route) => route.abort())
  await page.getByRole('button', { name: 'Замерить' }).click()
  await expect(page.getByText('Вердикт: БС ВКЛ (белый список включен, заграница мертва) (ПК браузер)')).toBeVisible()

  const second = await page.context().newPage()
  await second.goto(page.url())
  await second.getByRole('button', { name: 'Нужно ваше действие, паспорт' }).click()
  await second.getByRole('button', { name: 'Нужно ваше действие', exact: true }).click()
  await expect(second.getByRole('region', { name: 'Диагностика' })).toContainText(
    'Шифрование открыто в другой вкладке. Закройте её и войдите снова.',
  )
})
