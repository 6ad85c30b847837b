import type { Page } from '@playwright/test'
import { confirmDevices } from './support/devices'
import { expect, type Someone, test } from './support/journey'
import type { RawClient } from './support/rawClient'
import { caughtUp, enterAccount, signIn, signInWithKeys } from './support/signIn'

const stored = (page: Page, key: string) => page.evaluate((name) => localStorage.getItem(name), key)

const say = (from: RawClient, to: Someone, id: string, more = '') =>
  from.send(`<message xmlns="jabber:client" type="chat" id="${id}" to="${to.jid}"><body>${id}</body>${more}</message>`)

async function signedIn(person: Someone): Promise<Page> {
  const page = await person.opens()
  await Promise.all([caughtUp(page), signIn(page, person)])
  return page
}

test('a page without a history of its own shows the same chat list after every reload', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [vera] = await people('vera')
  const [friend, stranger] = await Promise.all([boris.connects(), vera.connects()])
  const page = await signedIn(anna)
  const rows = page.getByRole('button', { name: new RegExp(`${boris.name}|${vera.name}`) })
  say(friend, anna, 'Привет')
  await expect(rows).toContainText(['Привет'])
  say(stranger, anna, 'Здравствуйте')
  say(stranger, anna, 'Вы Анна?')

  // The first time the archive tells it all again; from then on it is silent.
  for (const reloads of [true, true, false]) {
    await expect(rows).toContainText(['Вы Анна?', 'Привет'])
    await expect(rows.first().getByLabel('непрочитанных: 2')).toBeVisible()
    await expect(page).toHaveTitle('(3) Tremzor')
    if (reloads) await Promise.all([caughtUp(page), page.reload()])
  }
  expect(JSON.parse((await stored(page, `tremzorchat-mam-sync:${anna.jid}`))!)).toEqual({
    lastId: expect.any(String),
    lastTs: expect.any(Number),
    archiveOnly: true,
    device: expect.any(Number),
    waiting: [],
  })
})

test('a text waits through a reload and for the peer’s devices, and then leaves encrypted', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [page] = await Promise.all([signedIn(anna), signedIn(boris)])
  const observer = await boris.connects()
  const queue = `tremzor.textOutbox.${anna.jid}`
  await page.getByRole('button', { name: boris.name }).click()
  await page.getByLabel('Сообщение', { exact: true }).fill('Секрет')
  await observer.receives(/<composing/)
  await page.getByRole('button', { name: 'Отправить', exact: true }).click()
  await expect(page.getByRole('dialog', { name: 'Подтвердите устройства собеседника' })).toBeVisible()
  const error = 'Подтвердите устройства собеседника для отправки.'
  expect(JSON.parse((await stored(page, queue))!)).toMatchObject([{ body: 'Секрет', nextAt: 0, error }])

  await page.reload()
  await page.getByRole('button', { name: boris.name }).click()
  await expect(page.getByText('Сообщение ждёт проверки устройств')).toBeVisible()
  expect(observer.received.join()).not.toContain('<body')
  await confirmDevices(page)

  const wire = (await observer.receives(/<payload/)).replace(/(<encrypted).*<\/encrypted>/, '$1/>')
  const children = [...wire.matchAll(/<([\w-]+)/g)].map((match) => match[1])
  expect(children.join(' ')).toBe('message origin-id encrypted encryption body store active request stanza-id')
  await expect.poll(() => stored(page, queue)).toBeNull()
})

test('a burst of texts alerts once and counts each; what nobody sealed changes none of them', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const { page, shell } = await anna.opensDesktop()
  await page.evaluate(() => Reflect.deleteProperty(window, 'Notification')) // then the shell shows them
  await signIn(page, anna)
  const friend = await boris.connects()
  await friend.receives(new RegExp(`<presence[^>]*from=['"]${anna.jid}/`))
  for (const text of ['раз', 'два', 'три']) say(friend, anna, text)
  await expect(page).toHaveTitle('(3) Tremzor')

  say(friend, anna, 'правка', '<replace xmlns="urn:xmpp:message-correct:0" id="раз"/>')
  say(friend, anna, 'отзыв', '<retract xmlns="urn:xmpp:message-retract:1" id="два"/>')
  say(friend, anna, 'отклик', '<reactions xmlns="urn:xmpp:reactions:0" id="три"><reaction>🍕</reaction></reactions>')
  say(friend, anna, 'четыре')
  await expect(page).toHaveTitle('(4) Tremzor')
  const notices = () => shell.calls.filter(({ member }) => member === 'notifyShow')
  await expect.poll(notices).toHaveLength(1) // whoever reads the text sooner gets none
  await page.getByRole('button', { name: boris.name }).click()
  const chat = page.getByRole('region', { name: boris.name })
  await expect(chat).toContainText('Начало переписки') // the archive has told it all again
  await expect(chat).toContainText(/раз.*два.*три.*четыре/s)
  await expect(chat).not.toContainText(/правка|отзыв|отклик|🍕/)
  expect(notices()).toHaveLength(1)
})

test('when the first host says nothing, the second one lets the user in', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens()
  await page.routeWebSocket('wss://kavinta.test/xmpp-websocket', () => {})
  await page.reload()
  await enterAccount(page, anna)
  await expect(page.getByText('Сервер не ответил вовремя. Подключаемся повторно.')).toBeVisible({ timeout: 30_000 })
  await expect(page.getByRole('button', { name: 'Это новый аппарат' })).toBeVisible({ timeout: 30_000 })
})

test('the desktop shows its stored chats when it starts without a line', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const { page, shell } = await anna.opensDesktop()
  await signIn(page, anna)
  say(await boris.connects(), anna, 'Перрон 4')
  const row = page.getByRole('button', { name: boris.name })
  await expect(row).toContainText('Перрон 4')
  await shell.flush()

  await page.routeWebSocket(/xmpp-websocket/, (socket) => socket.close())
  await page.reload()
  await expect(row).not.toContainText('@') // his name, though no roster came
  await expect(page.locator('.chat-row').first()).toContainText('Избранное') // later it would push him down
  await row.click()
  await expect(page.getByRole('region', { name: boris.name })).toContainText('Перрон 4')
})

test('a text that left just before a crash says so, even without a line', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const { page, shell } = await anna.opensDesktop()
  const there = await boris.opens()
  await Promise.all([signIn(page, anna), signInWithKeys(there, boris)])
  const row = page.getByRole('button', { name: boris.name })
  const sent = page.getByRole('region', { name: boris.name }).getByRole('img', { name: 'На сервере' })
  await row.click()
  await page.getByLabel('Сообщение', { exact: true }).fill('Еду')
  await page.getByRole('button', { name: 'Отправить', exact: true }).click()
  await shell.flush()
  shell.answers.set('historyPut', { ok: false }) // the history has it as under way, and never learns more
  await confirmDevices(page)
  await expect(sent).toBeVisible()

  await page.routeWebSocket(/xmpp-websocket/, (socket) => socket.close())
  await page.reload()
  await row.click()
  await expect(sent).toBeVisible()
})
