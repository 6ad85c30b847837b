import { createHash } from 'node:crypto'
import type { Page } from '@playwright/test'
import { expect, test } from './support/journey'
import { signIn } from './support/signIn'

const METADATA = 'urn:xmpp:avatar:metadata'
const DATA = 'urn:xmpp:avatar:data'
const read = (node: string) => `<pubsub xmlns="http://jabber.org/protocol/pubsub"><items node="${node}"/></pubsub>`

/**
 * Its left half is red, and the square that is chosen lies there. With the grain of a camera: at full size such a
 * picture is too much for one message.
 */
async function choosePhoto(page: Page): Promise<void> {
  const photo = await page.evaluate(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 900, height: 600 })
    const context = canvas.getContext('2d')!
    const image = context.createImageData(900, 600)
    image.data.forEach((_, n, data) => {
      const base = n % 3600 < 1800 ? [195, 0, 0][n % 4] : 120
      data[n] = base === undefined ? 255 : base + Math.random() * 60
    })
    context.putImageData(image, 0, 0)
    return canvas.toDataURL('image/jpeg', 0.95).split(',')[1]!
  })
  const file = { name: 'я.jpg', mimeType: 'image/jpeg', buffer: Buffer.from(photo, 'base64') }
  await page.getByLabel('Файл фото профиля').setInputFiles(file)
  await page.getByLabel('Масштаб фото').fill('2')
  await expect(page.getByText('200%')).toBeVisible()
  await page.getByLabel(/^Кадр фото/).focus()
  for (let press = 0; press < 5; press++) await page.keyboard.press('Shift+ArrowRight')
  await page.getByRole('button', { name: 'Сохранить фото' }).click()
  await expect(page.getByText('Фото сохранено')).toBeVisible()
}

/** Whether a picture has no other colour. */
const isRed = async (image: HTMLImageElement) => {
  await image.decode()
  const context = Object.assign(document.createElement('canvas'), { width: 16, height: 16 }).getContext('2d')!
  context.drawImage(image, 0, 0, 16, 16)
  const { data } = context.getImageData(0, 0, 16, 16)
  return data.every((value, n) => (n % 4 === 0 || n % 4 === 3 ? value > 180 : value < 75))
}

test('a photo and a level reach the contacts, and nobody else', async ({ people, space }) => {
  const [anna, boris] = await people('anna', 'boris')
  await space.control('xp', `${anna.name} 1440`)
  const [stranger] = await people('stranger')
  const [contact, other] = [await boris.connects(), await stranger.connects()]
  const [page, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signIn(page, anna), signIn(there, boris)])
  const row = there.getByRole('button', { name: anna.name })
  const shown = row.locator('.avatar img')
  await expect(row.getByTitle('Уровень 16: звезда-гигант')).toBeVisible()
  await page.getByRole('button', { name: 'Паспорт' }).click()

  await choosePhoto(page)
  await expect(shown).toBeVisible()
  expect(await shown.evaluate(isRed)).toBe(true)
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
