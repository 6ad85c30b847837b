import type { Page } from '@playwright/test'
import { confirmDevices } from './support/devices'
import { allowWhoeverComes, enterGroup } from './support/groups'
import { expect, type Someone, test } from './support/journey'
import { signInWithKeys } from './support/signIn'

test.use({ oldClients: false }) // it would open everybody's keys

async function opens(person: Someone): Promise<Page> {
  const page = await person.opens()
  await signInWithKeys(page, person)
  return page
}

async function enterOpenGroup(page: Page, name: string): Promise<void> {
  await enterGroup(page, name)
  await allowWhoeverComes(page)
}

async function write(page: Page, text: string): Promise<void> {
  await page.getByLabel('Сообщение', { exact: true }).fill(text)
  await page.getByLabel('Сообщение', { exact: true }).press('Enter')
}

test('people who only have a friend in common read each other in his group', async ({ people, space }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [vera] = await people('vera')
  await space.addPeople([anna, vera])
  const name = `Подъезд ${anna.name}`
  const members = [anna, boris, vera]
  const pages = await Promise.all(members.map(opens))
  for (const page of pages) await enterOpenGroup(page, name)
  for (const [i, page] of pages.entries()) {
    await write(page, `Пишет ${members[i]!.name}`)
    for (const reader of pages)
      await expect(reader.getByRole('region', { name }).getByText(`Пишет ${members[i]!.name}`)).toBeVisible()
  }
})

test('a member with a new phone is read again once the others confirm it, contacts or not', async ({
  people,
  space,
}) => {
  const [anna, boris] = await people('anna', 'boris')
  const [vera] = await people('vera')
  await space.addPeople([anna, vera])
  const name = `Дача ${anna.name}`
  const [here, there, far] = await Promise.all([opens(anna), opens(boris), opens(vera)])
  for (const page of [here, there, far]) await enterOpenGroup(page, name)
  await expect(there.getByText('3 в группе')).toBeVisible() // else it may leave before Vera is allowed to read
  await write(there, 'Старый телефон')
  await expect(there.getByRole('img', { name: 'На сервере' })).toBeVisible()
  await expect(far.getByRole('region', { name }).getByText('Старый телефон')).toBeVisible()
  await there.context().close()

  const phone = await opens(boris)
  await phone.getByRole('button', { name }).first().click()
  await phone.getByRole('button', { name: 'Разрешить всем' }).click()
  await write(phone, 'Новый телефон')
  await far.getByRole('button', { name: 'Настроить защищённую переписку' }).click()
  const devices = far.getByRole('dialog', { name: 'Устройства OMEMO' })
  await devices.getByRole('listitem').filter({ hasText: 'Не доверено' }).getByText('Подтвердить отпечаток').click()
  await far.getByRole('button', { name: 'Доверять устройству' }).click()
  await expect(devices.getByText('🛡 Проверено')).toBeVisible()
  await far.keyboard.press('Escape')
  await write(phone, 'Слышно?')
  await expect(far.getByRole('region', { name }).getByText('Слышно?')).toBeVisible()
  await write(far, 'Слышно!')
  await expect(phone.getByRole('region', { name }).getByText('Слышно!')).toBeVisible()
})

test('the first text to somebody who has not accepted us yet is encrypted, or says when it will leave', async ({
  people,
}) => {
  const [anna] = await people('anna')
  const [boris] = await people('boris')
  const [vera] = await people('vera')
  const [here, there] = await Promise.all([opens(anna), opens(boris)])
  const closed = await vera.connects() // a program that shows its keys to contacts only
  const list = '<list xmlns="eu.siacs.conversations.axolotl"><device id="4242"/></list>'
  const publish = `<publish node="eu.siacs.conversations.axolotl.devicelist"><item>${list}</item></publish>`
  await closed.iq('set', `<pubsub xmlns="http://jabber.org/protocol/pubsub">${publish}</pubsub>`)

  const writeTo = async ({ name }: Someone) => {
    await here.getByRole('button', { name: 'Меню: новый разговор, группа, архив' }).click()
    await here.getByRole('menuitem', { name: /контакт/i }).click()
    await here.getByPlaceholder('адрес: имя@сервер').fill(name)
    await here.keyboard.press('Enter')
    await here.locator('.chat-row', { has: here.getByText(name, { exact: true }) }).click()
    await write(here, 'Это Анна с работы')
  }
  await writeTo(boris)
  await confirmDevices(here)
  await expect(here.getByRole('img', { name: 'На сервере' })).toBeVisible()
  await there.getByRole('button', { name: 'Принять' }).click()
  await expect(there.locator('.chat-row', { hasText: anna.name })).toContainText('Это Анна с работы')

  await writeTo(vera)
  await expect(here.getByRole('dialog')).toContainText(
    'Сообщения уйдут, когда собеседник примет вас в контакты. Если ответа нет, проверьте адрес.',
  )
})
