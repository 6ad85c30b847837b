import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from '@playwright/test'
import { startProfanity } from '../space/profanity'
import { confirmDevices } from './support/devices'
import { expect, test } from './support/journey'
import type { RawClient } from './support/rawClient'
import { signIn } from './support/signIn'

const OMEMO = 'eu.siacs.conversations.axolotl'

/** What the account's node on the server holds. */
const published = (client: RawClient, node: string) =>
  client.iq('get', `<pubsub xmlns="http://jabber.org/protocol/pubsub"><items node="${OMEMO}.${node}"/></pubsub>`)

const idsIn = (xml: string, name: string) =>
  [...xml.matchAll(new RegExp(`<${name} [^>]*[iI]d=['"](\\d+)`, 'g'))].map((match) => match[1]!)

async function ownDevice(client: RawClient): Promise<string> {
  await expect.poll(async () => idsIn(await published(client, 'devicelist').catch(() => ''), 'device').length).toBe(1)
  return idsIn(await published(client, 'devicelist'), 'device')[0]!
}

const logged = (page: Page, text: string) => page.waitForEvent('console', (line) => line.text().includes(text))

async function send(page: Page, to: string, text: string): Promise<void> {
  await page.getByRole('button', { name: to }).click()
  await page.getByLabel('Сообщение', { exact: true }).fill(text)
  await page.getByRole('button', { name: 'Отправить', exact: true }).click()
}

test('a new device publishes its keys, and nobody finds the private ones in the browser', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens()
  await signIn(page, anna)
  const observer = await anna.connects()
  const device = await ownDevice(observer)
  expect(idsIn(await published(observer, `bundles:${device}`), 'preKeyPublic')).toHaveLength(20)

  const stored = await page.evaluate(async () => {
    const found = Object.entries(localStorage).map((entry) => entry.join(' '))
    for (const { name = '' } of await indexedDB.databases()) {
      const database = await new Promise<IDBDatabase>((resolve) => {
        const opening = indexedDB.open(name)
        opening.onsuccess = () => resolve(opening.result)
      })
      for (const store of database.objectStoreNames) {
        const reading = database.transaction(store).objectStore(store).getAll()
        await new Promise((resolve) => (reading.onsuccess = resolve))
        found.push(JSON.stringify(reading.result))
      }
      database.close()
    }
    return found.join('\n')
  })
  expect(stored).toContain(`tremzorchat-omemo:${anna.jid}`)
  expect(stored).not.toContain('privKey')
})

test('keys that cannot be read are not replaced by new ones', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens()
  await signIn(page, anna)
  const observer = await anna.connects()
  const device = await ownDevice(observer)
  const keys = await published(observer, `bundles:${device}`)
  await page.evaluate(async (account) => {
    localStorage.setItem(`tremzorchat-omemo:${account}`, 'x')
    await new Promise((resolve) => (indexedDB.deleteDatabase('tremzorchat-omemo').onsuccess = resolve))
  }, anna.jid)
  const refused = logged(page, 'OMEMO store is unreadable')
  await page.reload()
  await refused
  expect(await ownDevice(observer)).toBe(device)
  expect(idsIn(await published(observer, `bundles:${device}`), 'preKeyPublic')).toEqual(idsIn(keys, 'preKeyPublic'))
})

test('a second tab leaves the keys to the first', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens()
  await signIn(page, anna)
  await ownDevice(await anna.connects())
  const second = await page.context().newPage()
  const refused = logged(second, 'OMEMO_BROWSER_ACCOUNT_IN_USE')
  await second.goto(page.url())
  await refused
})

test('writes with a program by other people, and still reads it all after a reload', async ({ people, space }) => {
  const [anna, carol] = await people('anna', 'carol')
  const home = mkdtempSync(join(tmpdir(), 'profanity-'))
  const there = await startProfanity(carol, space.port, home)
  try {
    const page = await anna.opens()
    await signIn(page, anna)
    await send(page, carol.name, 'Привет, Кэрол')
    await confirmDevices(page)
    await there.reads(/Привет, Кэрол/)
    there.types(`/msg ${anna.jid} hello Anna`)
    const chat = page.getByRole('region', { name: carol.name })
    await expect(chat.getByText('hello Anna')).toBeVisible()

    await page.reload()
    await page.getByRole('button', { name: carol.name }).click()
    await expect(chat.getByText('hello Anna')).toBeVisible()
    await expect(chat.getByText('Привет, Кэрол')).toBeVisible()
  } finally {
    await there.stop()
    rmSync(home, { recursive: true, force: true })
  }
})

test('what a contact wrote from a new device opens once that device is confirmed', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  await send(here, boris.name, 'Привет')
  await confirmDevices(here)
  const chat = here.getByRole('region', { name: boris.name })
  await there.context().close()

  const newDevice = await boris.opens()
  await signIn(newDevice, boris)
  await send(newDevice, anna.name, 'Я с нового телефона')
  await confirmDevices(newDevice)
  await expect(chat.getByText('Новое устройство собеседника ждёт проверки отпечатка')).toBeVisible()

  await here.getByLabel('Сообщение', { exact: true }).fill('Это ты?')
  await here.getByRole('button', { name: 'Отправить', exact: true }).click()
  await here.getByRole('button', { name: 'Подтвердить отпечаток' }).click()
  await here.getByRole('button', { name: 'Доверять устройству' }).click()
  await here.getByRole('button', { name: 'Готово' }).click()
  await expect(chat.getByText('Я с нового телефона')).toBeVisible()
  const sent = newDevice.locator('.msg', { hasText: 'Я с нового телефона' })
  await expect(sent.getByRole('img', { name: 'Прочитано' })).toBeVisible()
})

test('another program that drops this device from the account’s list is corrected at once', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens()
  await signIn(page, anna)
  const other = await anna.connects()
  const device = await ownDevice(other)
  await page.waitForEvent('console', (line) => line.text().includes('список устройств в порядке')) // its own last word
  const noticed = logged(page, 'нас убрали из своего же списка')
  await other.iq(
    'set',
    `<pubsub xmlns="http://jabber.org/protocol/pubsub"><publish node="${OMEMO}.devicelist"><item><list xmlns="${OMEMO}"><device id="4242"/></list></item></publish></pubsub>`,
  )
  await noticed
  await expect.poll(async () => idsIn(await published(other, 'devicelist'), 'device')).toEqual(['4242', device])
})

test('on the desktop the shell keeps the keys, and they outlive the page’s own stores', async ({ people }) => {
  const [anna] = await people('anna')
  const { page } = await anna.opensDesktop()
  await signIn(page, anna)
  const device = await ownDevice(await anna.connects())
  await page.evaluate(async (account) => {
    localStorage.removeItem(`tremzorchat-omemo:${account}`)
    await new Promise((resolve) => (indexedDB.deleteDatabase('tremzorchat-omemo').onsuccess = resolve))
  }, anna.jid)
  const ready = logged(page, 'MARKER|OMEMO_READY')
  await page.reload()
  expect((await ready).text()).toContain(device)
})

test('a group reads what its members write, each by a key of his own, once they allowed each other', async ({
  people,
}) => {
  const [anna, boris] = await people('anna', 'boris')
  const here = await anna.opens()
  await signIn(here, anna)
  const name = `Поход ${anna.name}`
  await here.getByRole('button', { name: 'Меню: новый разговор, группа, архив' }).click()
  await here.getByRole('menuitem', { name: 'Создать канал или чат' }).click()
  await here.getByPlaceholder('Название группы').fill(name)
  await here.getByRole('button', { name: 'Создать', exact: true }).click()
  const chat = here.getByRole('region', { name })
  await expect(chat).toBeVisible()

  const room = `поход-${anna.jid.replace('@', '@groups.')}`
  const observer = await boris.connects()
  await observer.iq(
    'set',
    `<pubsub xmlns="http://jabber.org/protocol/pubsub"><publish node="urn:xmpp:bookmarks:1"><item id="${room}"><conference xmlns="urn:xmpp:bookmarks:1" name="${name}" autojoin="true"><nick>Боря</nick></conference></item></publish></pubsub>`,
  )
  const there = await boris.opens()
  await signIn(there, boris)
  await there.getByRole('button', { name }).click()
  for (const page of [here, there]) await page.getByRole('button', { name: 'Разрешить всем' }).click()
  observer.send(
    `<presence xmlns="jabber:client" to="${room}/Эхо"><x xmlns="http://jabber.org/protocol/muc"/></presence>`,
  )

  const write = async (page: Page, text: string) => {
    await page.getByLabel('Сообщение', { exact: true }).fill(text)
    await page.getByRole('button', { name: 'Отправить', exact: true }).click()
  }
  await write(here, 'Кто берёт палатку?')
  const wire = await observer.receives(/<message[^>]*groupchat.*<encrypted.*<\/message>/)
  expect(wire).not.toContain('палатку')
  expect(wire.match(/<key [^>]*>/g)!.filter((key) => !key.includes('jid='))).toEqual([])
  await expect(there.getByRole('region', { name }).getByText('Кто берёт палатку?')).toBeVisible()
  await write(there, 'Палатка есть')
  await expect(chat.getByText('Палатка есть')).toBeVisible()
})
