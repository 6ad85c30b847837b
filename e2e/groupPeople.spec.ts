import type { Page } from '@playwright/test'
import { allowWhoeverComes, enterGroup } from './support/groups'
import { expect, type Someone, test } from './support/journey'
import { signIn } from './support/signIn'

async function inGroup(person: Someone, name: string): Promise<Page> {
  const page = await person.opens({ viewport: { width: 1200, height: 800 } })
  await signIn(page, person)
  await enterGroup(page, name)
  return page
}

async function write(page: Page, text: string): Promise<void> {
  await page.getByLabel('Сообщение', { exact: true }).fill(text)
  await page.getByRole('button', { name: 'Отправить', exact: true }).click()
}

/** Fetches the history of the open chats from another device of the account. */
async function fetchHistory(fresh: Page, old: Page): Promise<void> {
  await fresh.getByRole('button', { name: 'Настройки шифрования' }).click()
  await expect(fresh.getByText(/Это устройство · ID/)).toBeVisible()
  await fresh.getByRole('button', { name: 'Получить историю (новое устройство)' }).click()
  await old.getByRole('button', { name: 'Отправить историю', exact: true }).click() // beside the news of the device
  await old.getByLabel('Код переноса').fill(await fresh.getByLabel('Код переноса').inputValue())
  await old.getByRole('button', { name: 'Далее' }).click()
  await old.getByRole('button', { name: 'Передать' }).click()
  await fresh.getByRole('button', { name: 'Готово' }).click()
  await fresh.getByRole('button', { name: 'Закрыть', exact: true }).last().click()
}

test('whoever was shut out of a group loses what is deleted, and stays shut out on the next computer, which asks about those who are away', async ({
  people,
}) => {
  test.slow()
  const [boris, anna, clara] = await people('boris', 'anna', 'clara')
  const name = `Моя семья ${boris.name}`
  const room = `моя-семья-${boris.jid.replace('@', '@groups.')}`
  const there = await inGroup(boris, name) // a founder deletes through the server
  const far = await inGroup(clara, name)
  for (const page of [there, far]) await allowWhoeverComes(page)
  const here = await inGroup(anna, name)
  await expect(here.getByRole('dialog')).toContainText(clara.jid)
  await here.getByRole('button', { name: 'Разрешить всем' }).click()
  await write(far, 'Всем привет')
  await write(here, 'Кларе дарим велосипед')
  for (const page of [there, far]) await expect(page.getByRole('log').getByText('Кларе дарим велосипед')).toBeVisible()

  await here.getByRole('button', { name: 'Участники' }).click()
  await here.getByRole('button', { name: `Показывать мои сообщения: ${clara.name}` }).click()
  await here.getByRole('button', { name: 'Не показывать' }).click()
  await here.locator('.msg', { hasText: 'велосипед' }).click({ button: 'right' })
  await here.getByRole('menuitem', { name: 'Удалить у всех' }).click()
  await here.getByRole('button', { name: 'Удалить', exact: true }).click()
  for (const page of [there, far]) {
    await expect(page.getByRole('log').getByText('Кларе дарим велосипед')).toBeHidden()
    await expect(page.getByRole('log').getByText(/расшифровать/)).toBeHidden()
  }
  await expect(here.getByText(/Вас пока не читают/)).toBeHidden()

  const listener = await boris.connects()
  listener.send(
    `<presence xmlns="jabber:client" to="${room}/Эхо"><x xmlns="http://jabber.org/protocol/muc"/></presence>`,
  )
  await listener.receives(/<subject/)
  await Promise.all([there, far].map((page) => page.context().close()))
  const computer = await anna.opens({ viewport: { width: 1200, height: 800 } })
  await signIn(computer, anna)
  await computer.getByRole('button', { name }).click()
  await computer.getByRole('button', { name: 'Позже' }).click()
  await fetchHistory(computer, here)
  await computer.getByRole('button', { name: 'Проверить участников' }).click()
  const asked = (jid: string) => computer.getByRole('dialog').getByRole('listitem').filter({ hasText: jid })
  await expect(asked(boris.jid)).toContainText('Ждёт разрешения')
  await expect(asked(clara.jid)).toContainText('Не разрешено')
  await computer.getByRole('button', { name: 'Разрешить остальным' }).click()
  listener.received.length = 0
  await write(computer, 'Купите хлеб и уголь')
  const text = await listener.receives(/<payload/)
  expect(text).toContain(`jid="${boris.jid}"`.replaceAll('"', text.includes(`'${boris.jid}'`) ? "'" : '"'))
  expect(text).not.toContain(clara.jid)
})
