import type { Page } from '@playwright/test'
import { attach, pick } from './support/files'
import { expect, test } from './support/journey'
import { signIn } from './support/signIn'

const phone = { viewport: { width: 375, height: 667 }, hasTouch: true, isMobile: true }
const list = (page: Page) => page.getByRole('log', { name: 'Сообщения' })

const photo = (page: Page) =>
  page.evaluate(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 800, height: 1200 })
    canvas.getContext('2d')!.fillRect(0, 0, 400, 1200)
    return canvas.toDataURL('image/jpeg').split(',')[1]!
  })

test('a chat opens at its new photo, and tells when texts come below the view', async ({ people }) => {
  const [anna, boris, clara] = await people('anna', 'boris', 'clara')
  const [here, there] = await Promise.all([anna.opens(), boris.opens({ viewport: { width: 1280, height: 700 } })])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  await here.getByRole('button', { name: boris.name }).click()
  const row = there.getByRole('button', { name: anna.name })
  // The second one finds a list that is long enough to scroll.
  for (const name of ['раз.jpg', 'два.jpg']) {
    await there.getByRole('button', { name: clara.name }).click()
    await attach(here, name, Buffer.from(await photo(here), 'base64'), 'image/jpeg')
    await expect(row.getByLabel('непрочитанных: 1')).toBeVisible()
    await row.click()
    await expect(list(there).getByRole('article').last().locator('img[src^="blob:"]')).toBeInViewport({ ratio: 1 })
  }

  await list(there).hover()
  await there.mouse.wheel(0, -600)
  await expect(there.getByRole('button', { name: 'В конец диалога' })).toBeVisible()
  const raw = await anna.connects('phone')
  for (let n = 0; n < 20; n++)
    raw.send(
      `<message xmlns="jabber:client" type="chat" id="n${n}" to="${boris.jid}"><body>Новое ${n}</body></message>`,
    )
  // He reads further up, and hasn't seen them yet.
  await there.getByRole('button', { name: 'В конец диалога, непрочитанных: 20' }).click()
  await expect(list(there).getByText('Новое 19')).toBeInViewport()
  await expect(row.getByLabel('непрочитанных')).toBeHidden()
})

test('a file that waits for one person is not offered to another, and the list says whose photo was never sent', async ({
  people,
}) => {
  const [anna, boris, gleb] = await people('anna', 'boris', 'gleb')
  const page = await anna.opens()
  await signIn(page, anna)
  const files = page.getByRole('region', { name: 'Вложения' })
  await page.getByRole('button', { name: gleb.name }).click() // never signed in: nothing can be encrypted for him yet
  await pick(page, 'справка.pdf', Buffer.from('Личное'))
  await page.getByRole('button', { name: 'Отправить', exact: true }).click()
  await expect(files.getByText('ждёт')).toBeVisible()
  await page.getByRole('button', { name: boris.name }).click()
  await expect(page.getByRole('region', { name: boris.name })).toBeVisible()
  await expect(files).toHaveCount(0)
  await page.getByRole('button', { name: gleb.name }).click()
  await expect(files.getByText('справка.pdf')).toBeVisible()

  await page.getByRole('button', { name: boris.name }).click()
  await pick(page, 'дача.jpg', Buffer.from('Дача'), 'image/jpeg')
  await page.getByRole('button', { name: gleb.name }).click()
  const unsent = page.getByRole('button', { name: boris.name }).getByText('Черновик: 1 фото')
  await expect(unsent).toBeVisible()
  await page.reload()
  await expect(unsent).toBeVisible()
})

test('on a small phone a newcomer finds a way on, and the partner card its room', async ({ people }) => {
  const [newcomer] = await people('newcomer')
  const first = await newcomer.opens(phone)
  await signIn(first, newcomer)
  await first.getByRole('button', { name: 'Добавить контакт' }).click()
  await expect(first.getByPlaceholder('адрес: имя@сервер')).toBeVisible()
  await first.getByRole('button', { name: 'Сервисы' }).click()
  await expect(first.getByRole('region', { name: 'Партнёр' }).getByRole('button')).toBeInViewport({ ratio: 1 })
})

test('the open chat stays where it is while one searches the list', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris-vladislavovich-preobrazhensky')
  const page = await anna.opens({ viewport: { width: 1280, height: 800 } })
  await signIn(page, anna)
  await page.getByRole('button', { name: boris.name }).click()
  const chat = page.getByRole('region', { name: boris.name })
  await expect.poll(async () => (await chat.boundingBox())!.x).toBeGreaterThan(300) // the list has fitted its names
  const before = await chat.boundingBox()
  await page.getByRole('searchbox').fill('нет такого')
  await expect(page.getByText('Среди чатов – ничего')).toBeVisible()
  await page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))))
  expect(await chat.boundingBox()).toEqual(before)
})
