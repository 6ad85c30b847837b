import { attach, pick } from './support/files'
import { expect, test } from './support/journey'
import { signIn } from './support/signIn'

test.use({ fileLimit: 10 * 1024 ** 2 })

test("what is over the server's limit is offered to the other device, and the server is never asked for it", async ({
  people,
}) => {
  const [anna, boris] = await people('anna', 'boris')
  const page = await anna.opens()
  const slotRequests: unknown[] = []
  page.on('websocket', (socket) =>
    socket.on('framesent', ({ payload }) => payload.includes('urn:xmpp:http:upload:0') && slotRequests.push(payload)),
  )
  await signIn(page, anna)
  await page.getByRole('button', { name: boris.name }).click()
  await attach(page, 'альбом.pdf', Buffer.alloc(12_000_000))
  await expect(page.getByText('Файл больше лимита сервера – можно отправить напрямую (P2P)')).toBeVisible()
  const offer = page.getByRole('region', { name: 'Прямая передача без серверов (P2P)' })
  await expect(offer).toContainText('Файл 11 МБ, а сервер принимает до 10 МБ.')

  // Now the limit is known: the next one doesn't go into the pack at all.
  await pick(page, 'второй.pdf', Buffer.alloc(12_000_000))
  await expect(offer).toContainText('второй.pdf')
  await expect(offer).toContainText('Файл больше лимита сервера (10.0 МБ)')
  await expect(page.getByRole('region', { name: 'Вложения' })).toHaveText(/альбом\.pdf(?!.*второй)/)
  expect(slotRequests).toEqual([])
})
