import type { Page } from '@playwright/test'
import { confirmDevices } from './support/devices'
import { enterGroup, typeGroupName } from './support/groups'
import { expect, type Someone, test } from './support/journey'
import { signIn } from './support/signIn'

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
  const say = async (page: Page, text: string, id: number) => {
    await page.getByLabel('Сообщение', { exact: true }).fill(text)
    await page.getByRole('button', { name: 'Отправить', exact: true }).click()
    await expect.poll(() => listener.received.filter((stanza) => stanza.includes('<payload')).length).toBe(id)
  }

  await say(here, 'Кто дома?', 1)
  await expect(there.getByRole('region', { name }).getByText('Кто дома?')).toBeVisible()
  const seenAt = Date.now()
  await leave(there, boris)
  await expect.poll(() => Date.now() - seenAt).toBeGreaterThan(1000) // a room tells whole seconds
  await say(here, 'Ключ под ковриком', 2)
  await leave(here, anna)

  await there.goto(address)
  const row = there.getByRole('button', { name })
  await expect(row).toContainText('Ключ под ковриком')
  await expect(row.getByLabel('непрочитанных: 1')).toBeVisible()
  await there.reload() // the group tells its past again, with his own mark that he has read its first text
  await expect(row).toContainText('Ключ под ковриком')
  await expect(row.getByLabel('непрочитанных: 1')).toBeVisible()

  for (let n = 1; n <= 30; n++)
    listener.send(
      `<message xmlns="jabber:client" type="groupchat" to="${room}" id="e${n}"><body>Эхо ${n}</body></message>`,
    )
  await expect(row.getByLabel('непрочитанных: 31')).toBeVisible()
  await there.reload() // the group tells only its newest texts
  await expect(row.getByLabel('непрочитанных: 31')).toBeVisible()
  await expect(row).toContainText('Эхо 30')
  await row.click()
  await expect(there.locator('.msgs-unread + .msg')).toContainText('Ключ под ковриком')
  await expect(there.getByText('Непрочитанные', { exact: true })).toBeInViewport()
  await expect(there.getByRole('region', { name }).getByText('Кто дома?')).toBeVisible()
})

test('whoever founds a group and goes reads what is written there before he is back', async ({ people, space }) => {
  const [anna, boris] = await people('anna', 'boris')
  const name = `Поход ${anna.name}`
  const here = await inGroup(anna, name)
  await expect(here.getByRole('log')).toBeVisible()
  const address = here.url()
  await here.goto('about:blank')
  await space.control('kick', anna.jid) // as the server does after a minute

  const there = await inGroup(boris, name)
  await expect(there.getByRole('dialog')).toContainText(anna.name)
  await there.getByRole('button', { name: 'Разрешить всем' }).click()
  await write(there, name, 'Я беру верёвку')
  await expect(there.getByRole('log').getByRole('img', { name: 'На сервере' })).toBeVisible()

  await here.goto(address)
  await expect(rowOf(here, name).getByLabel('непрочитанных: 1')).toBeVisible()
  await rowOf(here, name).click()
  await expect(here.getByRole('log').getByText('Я беру верёвку')).toBeVisible()
})

const rowOf = (page: Page, chat: string) => page.locator('.chat-row', { has: page.getByText(chat, { exact: true }) })

async function write(page: Page, chat: string, text: string): Promise<void> {
  await rowOf(page, chat).click()
  await page.getByRole('region', { name: chat, exact: true }).getByLabel('Сообщение', { exact: true }).fill(text)
  await page.getByRole('button', { name: 'Отправить', exact: true }).click()
}

/** Each makes the keys unusable, and answers what ends that. */
const keyFailures: Record<string, (page: Page) => Promise<() => Promise<unknown>>> = {
  'do not open at the start': async (page) => {
    await page.route('**/cryptoWorker*', (route) => route.abort())
    await Promise.all([page.waitForEvent('console', (line) => line.text().includes('init failed')), page.reload()])
    return () => page.unrouteAll()
  },
  'are lost with their worker': async (page) => {
    await page.route('**/cryptoWorker*', (route) => route.abort())
    const worker = page.workers().find((one) => one.url().includes('cryptoWorker'))!
    await worker.evaluate(() => {
      self.onmessage = () => {
        throw new Error('out of memory')
      }
    })
    return () => page.unrouteAll()
  },
}

for (const [failure, breakKeys] of Object.entries(keyFailures))
  test(`texts that came while the keys ${failure} open by themselves, on the same connection`, async ({ people }) => {
    const [anna, boris] = await people('anna', 'boris')
    const name = `Дача ${anna.name}`
    const here = await inGroup(anna, name)
    const there = await inGroup(boris, name)
    for (const page of [here, there]) await page.getByRole('button', { name: 'Разрешить всем' }).click()
    const row = (chat: string) => rowOf(here, chat)
    await write(there, name, 'Едем?')
    await write(there, anna.name, 'Привет')
    await confirmDevices(there)
    await expect(row(boris.name)).toContainText('Привет')

    const mend = await breakKeys(here)
    await write(there, anna.name, 'Возьми ключи')
    await write(there, name, 'В субботу')
    for (const chat of [name, boris.name]) await expect(row(chat)).toContainText('Не удалось расшифровать')
    await mend()
    await expect(row(name)).toContainText('В субботу', { timeout: 40_000 })
    await expect(row(boris.name)).toContainText('Возьми ключи')
    await write(here, name, 'Буду')
    await expect(there.getByRole('region', { name }).getByText('Буду')).toBeVisible()
  })

test('what a member wrote from a new device opens once that device is confirmed', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const name = `Поход ${anna.name}`
  const here = await inGroup(anna, name)
  const there = await inGroup(boris, name)
  for (const page of [here, there]) await page.getByRole('button', { name: 'Разрешить всем' }).click()
  await write(here, boris.name, 'Привет')
  await confirmDevices(here)
  await there.context().close()

  const newDevice = await boris.opens()
  await signIn(newDevice, boris)
  await rowOf(newDevice, name).click()
  await newDevice.getByRole('button', { name: 'Разрешить всем' }).click()
  await write(newDevice, name, 'Я с нового телефона')
  await expect(rowOf(here, name)).toContainText('Не удалось расшифровать')

  await write(here, boris.name, 'Это ты?')
  await here.getByRole('button', { name: 'Подтвердить отпечаток' }).click()
  await here.getByRole('button', { name: 'Доверять устройству' }).click()
  await expect(rowOf(here, name)).toContainText('Я с нового телефона')
})

test('whoever may not write in a group, or was thrown out, reads it there; one press brings him and his text back', async ({
  people,
}) => {
  const [anna, boris] = await people('anna', 'boris')
  const name = `Двор ${anna.name}`
  const here = await inGroup(anna, name)
  const there = await inGroup(boris, name)
  for (const page of [here, there]) await page.getByRole('button', { name: 'Разрешить всем' }).click()
  const owner = await anna.connects()
  const room = `двор-${anna.jid.replace('@', '@groups.')}`
  owner.send(
    `<presence xmlns="jabber:client" to="${room}/Хозяйка"><x xmlns="http://jabber.org/protocol/muc"/></presence>`,
  )
  await owner.receives(/<subject/)
  const giveRole = (role: string) => {
    const item = `<item nick="${boris.name}" role="${role}"/>`
    return owner.iq('set', `<query xmlns="http://jabber.org/protocol/muc#admin">${item}</query>`, room)
  }
  await giveRole('visitor')
  await write(there, name, 'Можно вопрос?')
  const refused = 'Не отправилось: Здесь вам можно только читать. Отправить снова'
  await expect(there.getByRole('button', { name: refused })).toBeVisible()
  await giveRole('none')

  await expect(there.getByText('Вас убрали из группы.')).toBeVisible()
  await write(there, name, 'Я больше не буду')
  await expect(there.getByRole('img', { name: 'Вы не в группе – отправим, когда войдёте' })).toBeVisible()
  await there.getByRole('button', { name: 'Войти снова' }).click()
  await expect(here.getByText('Я больше не буду')).toHaveCount(2) // in the list and in the chat
  await expect(there.getByText('Вас убрали из группы.')).toBeHidden()
})

test('nobody enters a group of others unawares, and whoever wants to finds its old title', async ({ people }) => {
  const [anna, gleb, vera] = await people('anna', 'gleb', 'vera')
  const name = `Семья ${anna.name}`
  const here = await inGroup(anna, name)
  await expect(here.getByText(`Друзья войдут, если напишут в поиске её название: ${name}`)).toBeVisible()
  const echo = await anna.connects()
  const room = `семья-${anna.jid.replace('@', '@groups.')}`
  echo.send(`<presence xmlns="jabber:client" to="${room}/Эхо"><x xmlns="http://jabber.org/protocol/muc"/></presence>`)
  await echo.receives(/<subject/)

  const glebs = await gleb.opens()
  await signIn(glebs, gleb)
  await typeGroupName(glebs, name)
  await expect(glebs.getByRole('dialog')).toContainText(
    `Группа «${name}» уже есть. Войти? Её участники увидят ваше имя.`,
  )
  await glebs.getByRole('button', { name: 'Отмена' }).click()
  await expect(glebs.getByPlaceholder('Название группы')).toHaveValue(name)

  const there = await inGroup(vera, name.toLowerCase())
  await expect(there.getByRole('region', { name, exact: true, includeHidden: true })).toBeVisible()
  for (const page of [here, there]) await page.getByRole('button', { name: 'Разрешить всем' }).click()
  await write(here, name, 'Ужин в семь')
  await expect(there.getByRole('region', { name }).getByText('Ужин в семь')).toBeVisible()
  expect(echo.received.filter((stanza) => stanza.includes(gleb.name) && stanza.includes(room))).toEqual([])
})

test('who looks for the group of his friends founds none by a wrong name, and enters theirs beside one called alike', async ({
  people,
}) => {
  const [anna, boris] = await people('anna', 'boris')
  const name = `Дача ${anna.name}`
  const [, page] = await Promise.all([inGroup(anna, name), boris.opens()])
  await signIn(page, boris)
  const search = page.getByRole('searchbox')
  const enter = page.getByRole('button', { name: 'Войти в группу' })
  await search.fill('Дачка')
  await enter.click()
  await expect(page.getByText('Группы «Дачка» нет.')).toBeVisible()
  await expect(enter).toBeEnabled() // no such chat is in the list
  await search.fill('')
  await enterGroup(page, `${name} 3Б`)
  await search.fill(`${name} 3Б`)
  await expect(rowOf(page, `${name} 3Б`)).toBeVisible()
  await expect(enter).toBeHidden()
  await search.fill(name)
  await enter.press('Enter')
  await expect(page.getByRole('button', { name: 'Войти', exact: true })).toBeFocused()
  await page.keyboard.press('Enter')
  await expect(page.getByRole('region', { name, exact: true, includeHidden: true })).toBeVisible()
})

test('a name leads whoever is banned to his old chat, which no failure takes away', async ({ people, space }) => {
  const [anna, boris] = await people('anna', 'boris')
  const name = `Поход ${anna.name}`
  const room = `поход-${anna.jid.replace('@', '@groups.')}`
  const owner = await boris.connects()
  owner.send(`<presence xmlns="jabber:client" to="${room}/Боря"><x xmlns="http://jabber.org/protocol/muc"/></presence>`)
  await owner.receives(/<subject/)
  await owner.iq(
    'set',
    '<query xmlns="http://jabber.org/protocol/muc#owner"><x xmlns="jabber:x:data" type="submit"/></query>',
    room,
  )
  const page = await inGroup(anna, name)
  await page.getByRole('button', { name: 'Позже' }).click()
  owner.send(`<message xmlns="jabber:client" type="groupchat" to="${room}" id="g1"><body>Без Ани</body></message>`)
  const chat = page.getByRole('region', { name })
  await expect(chat.getByText('Без Ани')).toBeVisible()
  const ban = `<item affiliation="outcast" jid="${anna.jid}"/>`
  await owner.iq('set', `<query xmlns="http://jabber.org/protocol/muc#admin">${ban}</query>`, room)
  await expect(chat.getByText('Вас заблокировали в этой группе.')).toBeVisible()

  const isTheOldChat = async () => {
    await rowOf(page, 'Избранное').click()
    await typeGroupName(page, name)
    await expect(chat.getByText('Без Ани')).toBeVisible()
  }
  await isTheOldChat()
  await expect(chat.getByText('Вас заблокировали в этой группе.')).toBeVisible()
  await page.context().setOffline(true)
  await space.control('cut', anna.jid)
  await expect(chat.getByText(/Переподключение|Нет связи/)).toBeVisible()
  await isTheOldChat()
  await typeGroupName(page, 'Новая')
  // Whatever arrives as the network goes holds back the word that the line was cut: then only the next ping finds out.
  await expect(page.getByText('Связь прервалась. Попробуйте ещё раз.')).toBeVisible({ timeout: 45_000 })
})

test('a group that was deleted on one device says so on the other, which can go back to stay', async ({ people }) => {
  const [anna] = await people('anna')
  const name = `Дача ${anna.name}`
  const [phone, laptop] = [await inGroup(anna, name), await anna.opens()]
  await signIn(laptop, anna)
  await rowOf(laptop, name).click()
  await expect(laptop.getByText('1 в группе')).toBeVisible()

  await rowOf(phone, name).click({ button: 'right' })
  await phone.getByRole('menuitem', { name: 'Удалить чат (у меня)' }).click()
  const really = phone.getByRole('dialog', { name: 'Удалить чат' }).getByRole('button', { name: 'Удалить' })
  await phone.context().setOffline(true)
  await expect(really).toBeDisabled()
  await phone.context().setOffline(false)
  await really.click()
  await expect(rowOf(phone, name)).toBeHidden()

  const left = laptop.getByText('Вы сейчас не в группе.')
  await expect(left).toBeVisible()
  await laptop.getByRole('button', { name: 'Войти снова' }).click()
  await expect(left).toBeHidden()
  await expect(rowOf(phone, name)).toBeVisible() // the account wants to be in again
  await laptop.reload()
  await rowOf(laptop, name).click()
  await expect(laptop.getByText('1 в группе')).toBeVisible()
})
