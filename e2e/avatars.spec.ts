import { createHash } from 'node:crypto'
import type { Page } from '@playwright/test'
import { expect, test } from './support/journey'
import { signIn } from './support/signIn'

const METADATA = 'urn:xmpp:avatar:metadata'
const DATA = 'urn:xmpp:avatar:data'
const read = (node: string) => `<pubsub xmlns="http://jabber.org/protocol/pubsub"><items node="${node}"/></pubsub>`

/** With the grain of a camera: at full size such a picture is too much for one message. */
async function choosePhoto(page: Page): Promise<void> {
  const photo = await page.evaluate(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 900, height: 600 })
    const context = canvas.getContext('2d')!
    const image = context.createImageData(900, 600)
    image.data.forEach((_, n, data) => (data[n] = n % 4 === 3 ? 255 : 90 + (n % 3600) / 40 + Math.random() * 60))
    context.putImageData(image, 0, 0)
    return canvas.toDataURL('image/jpeg', 0.95).split(',')[1]!
  })
  const file = { name: 'я.jpg', mimeType: 'image/jpeg', buffer: Buffer.from(photo, 'base64') }
  await page.getByLabel('Файл фото профиля').setInputFiles(file)
  await page.getByRole('button', { name: 'Сохранить фото' }).click()
  await expect(page.getByText('Фото сохранено')).toBeVisible()
}

test('a photo reaches the contacts, and nobody else', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [stranger] = await people('stranger')
  const [contact, other] = [await boris.connects(), await stranger.connects()]
  const [page, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signIn(page, anna), signIn(there, boris)])
  const shown = there.getByRole('button', { name: anna.name }).locator('.avatar img')
  await page.getByRole('button', { name: 'Паспорт' }).click()

  await choosePhoto(page)
  await expect(shown).toBeVisible()
  const metadata = await contact.iq('get', read(METADATA), anna.jid)
  const data = await contact.iq('get', read(DATA), anna.jid)
  const png = Buffer.from(/<data[^>]*>([^<]*)/.exec(data)![1]!, 'base64')
  expect(png.length).toBeLessThanOrEqual(48_000)
  expect(png.readUInt32BE(16)).toBeGreaterThanOrEqual(128) // its width
  expect(metadata).toContain(`id='${createHash('sha1').update(png).digest('hex')}'`)
  expect(metadata).toContain(`bytes='${png.length}'`)
  await expect(other.iq('get', read(METADATA), anna.jid)).rejects.toThrow('forbidden')

  await there.reload()
  await expect(shown).toBeVisible()

  await page.getByRole('button', { name: 'Убрать фото профиля' }).click()
  await expect(shown).toHaveCount(0)
  expect(await contact.iq('get', read(METADATA), anna.jid)).toMatch(/<item[^>]* id='current'[^>]*><metadata[^>]*\/>/)
})
