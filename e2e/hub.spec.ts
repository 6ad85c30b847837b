import { expect, test } from './support/journey'
import { signIn } from './support/signIn'

test('the services are open to guests, with guides, and a page that does not come takes nothing else along', async ({
  people,
}) => {
  const [anna] = await people('anna')
  const page = await anna.opens({ viewport: { width: 1280, height: 800 } })
  const sections = page.getByRole('navigation', { name: 'Разделы' })
  const heading = (name: string) => expect(page.getByRole('heading', { name, exact: true })).toBeVisible()
  await page.getByRole('button', { name: 'Войти без аккаунта' }).click()
  await heading('Сервисы')
  await page.getByRole('button', { name: 'Карта' }).click()
  await heading('Чаты, Шаттл и звонки – для семьи')
  await sections.getByRole('button', { name: 'Линк' }).click()
  await heading('Link – для аккаунта семьи')
  await sections.getByRole('button', { name: /паспорт$/ }).click()
  await expect(page.getByText('Гость', { exact: true })).toBeVisible()
  await expect(page.getByRole('button', { name: 'Без подключения к пространству' }).last()).toBeVisible()

  // The code of the pages is out of reach for a moment.
  await page.route(/HubPages.*\.js/, (route) => route.abort())
  await sections.getByRole('button', { name: 'Шоп' }).click()
  await heading('Раздел не открылся')
  await heading('Шоп')
  await page.getByRole('button', { name: 'Журнал ошибок' }).click()
  const journal = page.getByRole('dialog', { name: 'Журнал ошибок' })
  await expect(journal.getByText('Не удалось открыть вкладку.')).toBeVisible()
  await page.keyboard.press('Escape')
  await page.unroute(/HubPages.*\.js/)
  await page.getByRole('button', { name: 'Перезапустить' }).click()
  await sections.getByRole('button', { name: 'Шоп' }).click()
  await heading('Подписки и цифровые услуги')
  const product = page.getByRole('listitem').filter({ hasText: 'Lumora Max' })
  for (const text of [/211,25 \$/, /≈ 21\s125 ₽/, 'Уточнить у Зарни']) await expect(product).toContainText(text)

  const help = page.getByRole('button', { name: 'Инструкция' })
  await help.click()
  await expect(page.getByRole('dialog', { name: /^Шоп/ }).getByText('Найдите нужное')).toBeVisible()
  await page.keyboard.press('Escape')
  await expect(help).toBeFocused()

  // The chat of those who help opens with the request written out.
  await sections.getByRole('button', { name: 'СОС' }).click()
  await page.getByRole('tab', { name: 'Людям' }).click()
  await page.context().route(/\?text=/, (route) => route.fulfill({ body: '' }))
  const opened = page.waitForEvent('popup')
  await page.getByRole('button', { name: 'Написать помощнику' }).click()
  const chat = await opened
  await chat.waitForURL(/\?text=/)
  expect(new URL(chat.url()).searchParams.get('text')).toBe('Нужна помощь: помощь человеку')
  await chat.close()
  await page.goBack()
  await heading('Сервисы')

  await sections.getByRole('button', { name: /паспорт$/ }).click()
  await page.getByRole('button', { name: 'Выйти' }).click()
  await signIn(page, anna)
  await expect(page.getByRole('button', { name: 'Избранное' })).toBeVisible()
  expect(await page.evaluate(() => localStorage.getItem('tremzor.guest'))).toBeNull()
})

test.describe('on a new computer', () => {
  test.use({ reminders: true })

  test('the passport tells how the program is doing, and what can be done about it', async ({ people }) => {
    const [anna] = await people('anna', 'boris')
    const { page, shell } = await anna.opensDesktop({ viewport: { width: 1280, height: 800 } })
    const reminder = page.getByRole('complementary', { name: 'Разрешения устройства' })
    await expect(reminder).toContainText('Подготовим Tremzor')
    await signIn(page, anna)
    await reminder.getByRole('button', { name: 'Понятно' }).click()
    await expect(reminder).toHaveCount(0)

    const open = () => page.getByRole('button', { name: /паспорт$/ }).click()
    await open()
    const status = page.getByRole('button', { name: 'Всё в порядке', exact: true })
    await expect(status).toBeVisible()
    await page.context().setOffline(true)
    await expect(page.getByRole('button', { name: 'Устройство без сети', exact: true })).toBeVisible()
    await expect(page.getByRole('button', { name: 'Повторить подключение' })).toBeVisible()
    await page.context().setOffline(false)
    await status.click()
    const diagnostics = page.getByRole('region', { name: 'Диагностика' })
    await diagnostics.getByRole('button', { name: 'Проверить связь' }).click()
    await expect(diagnostics.getByRole('list', { name: 'Результаты проверки' }).getByRole('listitem')).toHaveCount(7)
    await diagnostics.getByRole('button', { name: 'Журнал' }).click()
    await expect(diagnostics.getByRole('listitem').first()).toContainText('Проверка: ')

    // An update that the user asked for installs itself, unless he leaves.
    shell.tell('updateState', { status: 'available', version: '0.6.60' })
    await page.getByRole('button', { name: 'Обновить', exact: true }).click()
    shell.tell('updateState', { status: 'ready', version: '0.6.60' })
    await expect(page.getByRole('button', { name: /^Перезапуск через \d · Погодите$/ })).toBeVisible()
    await page.getByRole('button', { name: /^Чаты/ }).click()
    await open()
    await expect(page.getByRole('button', { name: 'Перезапустить' })).toBeVisible()
    expect(shell.calls.filter(({ member }) => member === 'updateInstall')).toEqual([])
  })
})
