import type { Page } from '@playwright/test'
import { expect, type Someone, test } from './support/journey'
import { signIn } from './support/signIn'

/** Whoever types the name of a group that exists is in it. */
async function enterGroup(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: 'Меню: новый разговор, группа, архив' }).click()
  await page.getByRole('menuitem', { name: 'Создать канал или чат' }).click()
  await page.getByPlaceholder('Название группы').fill(name)
  await page.getByRole('button', { name: 'Создать', exact: true }).click()
  await expect(page.getByRole('region', { name })).toBeVisible()
}

async function inGroup(person: Someone, name: string): Promise<Page> {
  const page = await person.opens()
  await signIn(page, person)
  await enterGroup(page, name)
  return page
}

test('people who are never there at the same time read each other in their group', async ({ people, space }) => {
  const [anna, boris] = await people('anna', 'boris')
  const name = `Моя семья ${anna.name}`
  const here = await inGroup(anna, name)
  const there = await inGroup(boris, name)
  for (const page of [here, there]) await page.getByRole('button', { name: 'Разрешить всем' }).click()
  const address = here.url()
  const listener = await anna.connects()
  const room = `моя-семья-${anna.jid.replace('@', '@groups.')}`
  listener.send(
    `<presence xmlns="jabber:client" to="${room}/Эхо"><x xmlns="http://jabber.org/protocol/muc"/></presence>`,
  )
  await listener.receives(/<subject/)

  const leave = async (page: Page, { name: nick, jid }: Someone) => {
    const tail = await page.evaluate(() => sessionStorage.getItem('tremzorchat-xmpp-resource'))
    await space.control('kick', `${jid}/tremzorchat.web.${tail}`) // or the server waits for the page to return
    await page.goto('about:blank')
    await listener.receives(new RegExp(`^<presence(?=[^>]*unavailable)(?=[^>]*/${nick}['"])`))
  }
  const write = async (page: Page, text: string, id: number) => {
    await page.getByLabel('Сообщение').fill(text)
    await page.getByRole('button', { name: 'Отправить' }).click()
    await expect.poll(() => listener.received.filter((stanza) => stanza.includes('<payload')).length).toBe(id)
  }

  await write(here, 'Кто дома?', 1)
  await expect(there.getByRole('region', { name }).getByText('Кто дома?')).toBeVisible()
  const seenAt = Date.now()
  await leave(there, boris)
  await expect.poll(() => Date.now() - seenAt).toBeGreaterThan(1000) // a room tells whole seconds
  await write(here, 'Ключ под ковриком', 2)
  await leave(here, anna)

  await there.goto(address)
  const row = there.getByRole('button', { name })
  await expect(row).toContainText('Ключ под ковриком')
  await expect(row.getByLabel('непрочитанных: 1')).toBeVisible()
  await row.click()
  await expect(there.getByRole('region', { name }).getByText('Кто дома?')).toBeVisible()
})
