import type { Page } from '@playwright/test'
import { card, chatWith } from './support/callPage'
import { createCabin, openSection } from './support/cabinScreens'
import { confirmDevices } from './support/devices'
import { attach } from './support/files'
import { allowWhoeverComes, enterGroup } from './support/groups'
import { expect, type Someone, test } from './support/journey'
import { message } from './support/messages'
import { signIn } from './support/signIn'

/** She has confirmed his old phone, and he has a new one. Answers the pages of both, each in the chat with the other. */
async function afterNewPhone(anna: Someone, boris: Someone): Promise<[here: Page, phone: Page]> {
  const [here, old] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([chatWith(here, anna, boris), chatWith(old, boris, anna)])
  await here.getByLabel('Сообщение', { exact: true }).fill('Привет!')
  await here.getByRole('button', { name: 'Отправить', exact: true }).click()
  await confirmDevices(here)
  await expect(old.getByRole('log').getByText('Привет!')).toBeVisible()
  await old.context().close()

  const phone = await boris.opens({ viewport: { width: 390, height: 844 } })
  await chatWith(phone, boris, anna)
  return [here, phone]
}

test('a file from a new phone and an invitation to it say what they wait for, and come once its fingerprint is compared', async ({
  people,
}) => {
  test.slow()
  const [anna, boris] = await people('anna', 'boris')
  const [here, phone] = await afterNewPhone(anna, boris)
  const file = { name: 'film.txt', mimeType: 'text/plain', buffer: Buffer.from('Титры') }
  await phone.locator('.composer input[type=file]').setInputFiles(file)
  await phone.getByRole('button', { name: 'Напрямую (P2P)', exact: true }).click()
  await phone.getByRole('button', { name: 'Отправить напрямую (P2P)' }).click()
  await expect(phone.getByText('собеседник увидит файл, когда сверит его отпечаток')).toBeVisible()
  const notice = here.locator('.msg', { hasText: 'Вам отправляли файл напрямую с нового устройства' })
  await expect(notice.getByRole('button', { name: 'Сверить отпечаток' })).toBeVisible()

  await openSection(here)
  await createCabin(here, 'Sonata', [boris])
  const toast = here.getByRole('alert').filter({ hasText: 'Приглашение откроется там, когда вы сверите отпечаток' })
  await expect(toast).toBeVisible()
  await toast.getByRole('button', { name: 'Сверить отпечаток' }).click()
  const devices = here.getByRole('dialog', { name: 'Устройства OMEMO' })
  await devices.getByRole('listitem').filter({ hasText: 'Не доверено' }).getByText('Подтвердить отпечаток').click()
  await here.getByRole('button', { name: 'Доверять устройству' }).click()
  await expect(phone.locator('.msg', { hasText: 'Тре! Жду тебя в каюте «Sonata»' })).toHaveCount(1)
  await expect(phone.getByRole('button', { name: 'Войти в каюту' })).toBeVisible()
  await devices.getByRole('button', { name: 'Готово' }).click()
  await here.getByRole('alert').getByRole('button', { name: 'Открыть чат' }).click()
  await expect(here.getByRole('button', { name: 'Принять и сохранить' })).toBeVisible()

  // What has time to be read doesn't lie over a call that fills the screen.
  const lasting = phone.getByRole('alert').filter({ hasText: 'Вы вошли ещё на одном устройстве' })
  await expect(lasting).toBeVisible()
  await here.getByRole('button', { name: 'Позвонить', exact: true }).click()
  await phone.getByRole('button', { name: 'Ответить', exact: true }).click()
  await expect(card(phone)).toContainText('На линии', { timeout: 45_000 })
  await expect(lasting).toBeHidden()
  await card(phone).getByRole('button', { name: 'Положить трубку' }).click()
  await expect(lasting).toBeVisible()
})

test('whoever sends a file to a friend’s new phone is asked about it, and it opens there with the answer', async ({
  people,
}) => {
  test.slow()
  const [anna, boris] = await people('anna', 'boris')
  const [here, phone] = await afterNewPhone(anna, boris)
  await expect(here.getByText(`Новое устройство: ${boris.name}`)).toBeVisible()
  await attach(here, 'bilet.pdf', Buffer.from('Место 12'))
  await expect(phone.getByRole('log').getByText('он ещё не подтвердил ваше устройство')).toBeVisible()
  await confirmDevices(here)
  await expect(phone.getByTitle('Скачать вложение')).toContainText('bilet.pdf')
})

test('what a friend wrote to a lost phone opens on the new one once she confirmed it, and stays', async ({
  people,
}) => {
  test.slow()
  const [anna, boris] = await people('anna', 'boris')
  const [here, old] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([chatWith(here, anna, boris), chatWith(old, boris, anna)])
  const write = async (page: Page, text: string) => {
    await page.getByLabel('Сообщение', { exact: true }).fill(text)
    await page.getByRole('button', { name: 'Отправить', exact: true }).click()
  }
  const texts = ['Раз', 'Два', 'Три', 'Четыре']
  await write(here, texts[0]!)
  await confirmDevices(here)
  await expect(old.getByRole('log').getByText(texts[0]!)).toBeVisible()
  await write(old, 'Читаю')
  await confirmDevices(old)
  await expect(here.getByRole('log').getByText('Читаю')).toBeVisible()
  for (const text of texts.slice(1)) {
    await write(here, text)
    await expect(old.getByRole('log').getByText(text, { exact: true })).toBeVisible()
  }
  await old.context().close()

  const phone = await boris.opens({ viewport: { width: 390, height: 844 } })
  await chatWith(phone, boris, anna)
  const rows = phone.getByRole('log').getByRole('article')
  /** They are asked for from the oldest on, and it is said once for all. */
  const asked = async () => {
    await expect(rows.filter({ hasText: '🔒' })).toHaveCount(texts.length + 1)
    await expect(rows.filter({ hasText: 'Запрос сохранён' })).toHaveCount(1)
  }
  await asked()
  await write(phone, 'У меня новый телефон')
  await confirmDevices(phone)
  const reload = async () => {
    await phone.reload()
    await phone.getByRole('button', { name: anna.name }).first().click()
  }
  await reload()
  await asked()

  const unread = here.getByText('Сообщения подождут, пока вы не сверите отпечаток')
  await expect(unread).toBeVisible()
  await here.getByRole('button', { name: 'Настроить защищённую переписку' }).click()
  await here.getByRole('button', { name: 'Подтвердить отпечаток' }).click()
  await here.getByRole('button', { name: 'Доверять устройству' }).click()
  await expect(unread).toHaveCount(0)
  const written = ['Раз', 'ключей, которых на этом устройстве нет', 'Два', 'Три', 'Четыре', 'У меня новый телефон']
  await expect(rows).toContainText(written)
  await reload()
  await expect(rows).toContainText(written)
})

test('what a friend writes in a group from a new phone opens with its confirmation, also after a restart', async ({
  people,
}) => {
  test.slow()
  const [anna, boris] = await people('anna', 'boris')
  const name = `Дача ${anna.name}`
  const [here, old] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([chatWith(here, anna, boris), chatWith(old, boris, anna)])
  for (const page of [here, old]) {
    await allowWhoeverComes(page)
    await enterGroup(page, name)
  }
  const write = async (page: Page, text: string) => {
    await page.getByLabel('Сообщение', { exact: true }).fill(text)
    await page.getByRole('button', { name: 'Отправить', exact: true }).click()
  }
  await write(old, 'Кто приедет?')
  await expect(message(here, 'Кто приедет?')).toBeVisible()
  await old.context().close()

  const phone = await boris.opens()
  await allowWhoeverComes(phone)
  await signIn(phone, boris)
  await enterGroup(phone, name)
  await write(phone, 'Я приеду')
  const closed = here.getByRole('log').getByRole('article').filter({ hasText: '🔒' })
  await write(phone, 'В пять')
  await expect(closed).toHaveCount(2)
  await here.reload()
  await here.getByRole('button', { name }).click()
  await expect(closed).toHaveCount(2)
  await closed.last().getByRole('button', { name: 'Настроить защищённую переписку' }).click()
  const device = here.getByRole('dialog').getByRole('listitem').filter({ hasText: 'Не доверено' })
  await device.getByRole('button', { name: 'Подтвердить отпечаток' }).click()
  await here.getByRole('button', { name: 'Доверять устройству' }).click()
  for (const text of ['Я приеду', 'В пять']) await expect(message(here, text)).toHaveCount(1)
  await expect(closed).toHaveCount(0)
})
