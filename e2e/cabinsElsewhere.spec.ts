import { createCabin, openSection, rowOf, says } from './support/cabinScreens'
import { expect, test } from './support/journey'
import { signInWithKeys, untilRemembered } from './support/signIn'

test.use({ cabins: false })

test('a server that knows nothing of cabins has them all the same, and is asked for levels only once', async ({
  people,
}) => {
  const [anna] = await people('anna')
  const page = await anna.opens()
  let asked = 0
  page.on('websocket', (socket) =>
    socket.on(
      'framesent',
      ({ payload }) => (asked += String(payload).includes('urn:tremzor:avatar-evolution') ? 1 : 0),
    ),
  )
  await signInWithKeys(page, anna)
  await page.getByRole('button', { name: /паспорт$/ }).click()
  await page.getByText('Эволюция аватара').click()
  await expect(page.getByText('Прогресс пока недоступен на сервере пространства.')).toBeVisible()
  await openSection(page)
  await createCabin(page, 'Мастерская')
  const microphone = page.getByRole('button', { name: 'Микрофон', exact: true })
  await expect(microphone).toHaveAttribute('aria-pressed', 'true')
  await untilRemembered(page)

  // Whoever wonders why nobody hears him learns it.
  await microphone.click()
  await page.getByRole('button', { name: 'ТРЕ – помощник, вид и звук' }).click()
  await page.getByLabel('Вопрос или команда ТРЕ').fill('меня не слышно')
  await page.keyboard.press('Enter')
  await says(page, 'Микрофон выключен. Нажмите его значок внизу каюты.')

  expect(asked).toBe(1)

  // Back with a song that another app hands over.
  await page.goto(`${page.url()}?share_url=${encodeURIComponent('https://songs.test/flight.mp3')}`)
  await openSection(page)
  await says(page, 'Откройте каюту – песня будет предложена там')
  await expect(page.getByText('Список обновлён не полностью')).toBeHidden()
  await rowOf(page, 'Мастерская').click()
  await says(page, 'Включите TREsic – песня будет предложена там')
})
