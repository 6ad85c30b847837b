import type { Page } from '@playwright/test'
import { confirmDevices } from './support/devices'
import { attach } from './support/files'
import { allowWhoeverComes, enterGroup } from './support/groups'
import { expect, test } from './support/journey'
import { signIn, signInWithKeys } from './support/signIn'

const openChat = (page: Page, name: string) => page.getByRole('button', { name }).first().click()

/** Lets the connection break once: the next file's message leaves, and the server's word doesn't come back. */
async function breakableLine(page: Page): Promise<() => void> {
  let breaks = false
  await page.routeWebSocket(/xmpp-websocket/, (line) => {
    const server = line.connectToServer()
    let deaf = false
    line.onMessage((text) => {
      server.send(text)
      if (!breaks || !/^<message[^>]* id="m.*<active/.test(String(text))) return
      breaks = false
      deaf = true
      setTimeout(() => void line.close(), 300)
    })
    server.onMessage((text) => {
      if (!deaf) line.send(text)
    })
  })
  return () => (breaks = true)
}

const PLACE = '55.45.21 N'

/** A photo into which the camera has written a place. */
async function takePhoto(page: Page): Promise<Buffer> {
  const picture = await page.evaluate(async () => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 2000, height: 2000 })
    const context = canvas.getContext('2d')!
    for (let spot = 0; spot < 3000; spot++) {
      context.fillStyle = `hsl(${(spot * 47) % 360} 80% 50%)`
      context.fillRect((spot * 7919) % 2000, (spot * 104_729) % 2000, 60, 60)
    }
    return canvas.toDataURL('image/jpeg').split(',')[1]!
  })
  const notes = Buffer.from(`Exif\0\0${PLACE}`, 'latin1')
  const head = Buffer.from([0xff, 0xd8, 0xff, 0xe1, 0, notes.length + 2])
  return Buffer.concat([head, notes, Buffer.from(picture, 'base64').subarray(2)])
}

test('a photo whose line breaks right after it left arrives once, small and without its place', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  const breakAtNextFile = await breakableLine(here)
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  await openChat(here, boris.name)
  await openChat(there, anna.name)
  const photo = await takePhoto(here)
  breakAtNextFile()
  await attach(here, 'дом.jpg', photo, 'image/jpeg')
  const waiting = here.getByRole('region', { name: 'Вложения' })
  await expect(waiting).toContainText('ждёт')
  await expect(waiting).toBeHidden({ timeout: 30_000 })
  await attach(here, 'потом.pdf', Buffer.from('x'))
  await expect(there.getByTitle('Скачать вложение')).toBeVisible()
  const arrived = there.getByRole('log').locator('img[src^="blob:"]')
  await expect(arrived).toHaveCount(1)
  const bytes = await arrived.evaluate(async ({ src }: HTMLImageElement) => [
    ...new Uint8Array(await (await fetch(src)).arrayBuffer()),
  ])
  expect(bytes.length).toBeLessThan(photo.length)
  expect(Buffer.from(bytes).includes(PLACE)).toBe(false)
})

test('what is read without a line counts as read at its sender once the line is back', async ({ people, space }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signInWithKeys(here, anna), signInWithKeys(there, boris)])
  await openChat(there, anna.name)
  await there.getByRole('textbox', { name: 'Сообщение' }).fill('Жду у входа')
  await there.getByRole('button', { name: 'Отправить', exact: true }).click()
  await confirmDevices(there)
  await expect(here.getByRole('button', { name: boris.name }).first()).toContainText('Жду у входа')

  await here.context().setOffline(true)
  await space.control('cut', anna.jid)
  await expect(here.getByText(/Переподключение|Нет связи/).first()).toBeVisible({ timeout: 45_000 })
  await openChat(here, boris.name)
  await expect(here.getByRole('log')).toContainText('Жду у входа')
  const untold = () => here.evaluate(() => Object.keys(localStorage).join())
  await expect.poll(untold).toContain('read-untold')
  await openChat(here, 'Избранное')
  await here.context().setOffline(false)
  await expect(there.getByRole('log').getByRole('img', { name: 'Прочитано' })).toBeVisible({ timeout: 45_000 })
})

test('whoever answers in the metro learns what was written there before, on each device', async ({ people, space }) => {
  const [anna, boris] = await people('anna', 'boris')
  const name = `Дача ${anna.name}`
  const room = `дача-${anna.jid.replace('@', '@groups.')}`
  const [phone, laptop, there] = await Promise.all([anna.opens(), anna.opens(), boris.opens()])
  await signInWithKeys(there, boris)
  await signInWithKeys(phone, anna)
  const row = (page: Page, chat: string) => page.locator('.chat-row', { has: page.getByText(chat, { exact: true }) })
  const write = async (chat: string, text: string) => {
    await row(phone, chat).click()
    await phone.getByLabel('Сообщение', { exact: true }).fill(text)
    await phone.getByLabel('Сообщение', { exact: true }).press('Enter')
  }
  await write(boris.name, 'Доброе утро')
  await confirmDevices(phone)
  await allowWhoeverComes(phone)
  await enterGroup(phone, name)
  await signInWithKeys(laptop, anna)
  await expect(row(laptop, name)).toBeVisible()
  const friend = await boris.connects()
  friend.send(
    `<presence xmlns="jabber:client" to="${room}/Боря"><x xmlns="http://jabber.org/protocol/muc"/></presence>`,
  )
  await friend.receives(/<subject/)
  const says = (type: string, to: string, text: string) =>
    friend.send(`<message xmlns="jabber:client" type="${type}" to="${to}" id="${type}"><body>${text}</body></message>`)

  await openChat(phone, 'Избранное')
  await phone.context().setOffline(true)
  const tail = await phone.evaluate(() => sessionStorage.getItem('tremzorchat-xmpp-resource'))
  await space.control('kick', `${anna.jid}/tremzorchat.web.${tail}`) // as the server does after a minute
  says('chat', anna.jid, 'Купи хлеб')
  says('groupchat', room, 'Кто дома?')
  const numbersOn = async (page: Page) => {
    for (const chat of [boris.name, name]) await expect(row(page, chat).getByLabel('непрочитанных: 1')).toBeVisible()
  }
  await numbersOn(laptop)
  await write(boris.name, 'Еду домой')
  await write(name, 'Скоро буду')
  await openChat(phone, 'Избранное')

  const rings = phone.waitForEvent('console', {
    predicate: (line) => line.text().includes('message sound played'),
    timeout: 45_000,
  })
  await Promise.all([rings, phone.context().setOffline(false)])
  await openChat(there, anna.name)
  await expect(there.getByRole('log')).toContainText('Еду домой', { timeout: 45_000 })
  await numbersOn(laptop)
  await numbersOn(phone)
  await expect(row(phone, boris.name)).toContainText('Вы: Еду домой')
  await row(phone, boris.name).click()
  await expect(phone.getByRole('log')).toContainText('Купи хлеб')
  await expect(row(laptop, boris.name).getByLabel(/непрочитанных/)).toBeHidden()
})
