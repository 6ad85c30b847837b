import type { Page } from '@playwright/test'
import { confirmDevices } from './support/devices'
import { enterGroup } from './support/groups'
import { expect, test } from './support/journey'
import { choose, message } from './support/messages'
import { react } from './support/reactions'
import { signIn, signInWithKeys } from './support/signIn'

async function write(page: Page, text: string): Promise<void> {
  await page.getByLabel('Сообщение', { exact: true }).fill(text)
  await page.getByRole('button', { name: 'Отправить', exact: true }).click()
}

test('what is done with a message shows on both sides: edited, reacted to, answered, taken back', async ({
  people,
}) => {
  test.slow()
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  await here.getByRole('button', { name: boris.name }).click()
  await there.getByRole('button', { name: anna.name }).click()
  await write(here, 'Встреча в пять')
  await confirmDevices(here)
  await expect(message(there, 'Встреча в пять')).toBeVisible()
  await write(there, 'Хорошо')
  await confirmDevices(there)
  await expect(message(here, 'Хорошо')).toBeVisible()
  await expect(message(here, 'Встреча в пять').getByRole('img', { name: 'Прочитано' })).toBeVisible()

  await choose(here, 'Встреча в пять', 'Редактировать')
  const prompt = here.getByRole('dialog', { name: 'Изменить сообщение' })
  await prompt.getByRole('textbox').fill('Встреча в шесть')
  await here.reload() // as a phone does whenever one looks elsewhere
  await here.getByRole('button', { name: boris.name }).click()
  await choose(here, 'Встреча в пять', 'Редактировать')
  await expect(prompt.getByRole('textbox')).toHaveValue('Встреча в шесть')
  await prompt.getByRole('button', { name: 'Сохранить' }).click()
  await expect(message(there, 'Встреча в шесть').getByTitle('Изменено')).toBeVisible()

  await react(message(here, 'Хорошо'))
  for (const page of [here, there]) await expect(message(page, 'Хорошо')).toContainText('🪐 1')

  await choose(there, 'Встреча в шесть', 'Ответить')
  await write(there, 'Буду вовремя')
  const answer = message(here, 'Буду вовремя')
  await expect(answer.getByTitle('Перейти к сообщению')).toContainText('Вы')
  await answer.getByTitle('Перейти к сообщению').click()
  await expect(here.locator('.msg-flash')).toContainText('Встреча в шесть')

  await here.setViewportSize({ width: 1024, height: 480 })
  await message(here, 'Встреча в шесть').click({ button: 'right' })
  const takeBack = here.getByRole('menuitem', { name: 'Удалить у всех' })
  await expect(takeBack).toBeInViewport({ ratio: 1 }) // however low the window
  await takeBack.click()
  await here.getByRole('button', { name: 'Удалить', exact: true }).click()
  await expect(message(here, 'Встреча в шесть')).toHaveCount(0)
  await expect(message(there, 'Сообщение удалено')).toBeVisible()
})

test('in a group, people stand under their nicks, and its owner deletes for everybody', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const page = await anna.opens({ viewport: { width: 1200, height: 800 } })
  await signIn(page, anna)
  await page.getByRole('button', { name: 'Меню: новый разговор, группа, архив' }).click()
  await page.getByRole('menuitem', { name: 'Создать канал или чат' }).click()
  await page.getByPlaceholder('Название группы').fill(`Поход ${anna.name}`)
  await page.getByRole('button', { name: 'Создать', exact: true }).click()
  const room = `поход-${anna.jid.replace('@', '@groups.')}`
  const chat = page.getByRole('region', { name: `Поход ${anna.name}` })
  await expect(chat).toBeVisible()

  const other = await boris.connects()
  other.send(`<presence xmlns="jabber:client" to="${room}/Боря"><x xmlns="http://jabber.org/protocol/muc"/></presence>`)
  await page.getByRole('button', { name: 'Разрешить всем' }).click()
  for (const [id, body] of Object.entries({ g1: 'Кто берёт палатку?', g2: 'Купите слона' }))
    other.send(`<message xmlns="jabber:client" type="groupchat" to="${room}" id="${id}"><body>${body}</body></message>`)
  await expect(message(page, 'Кто берёт палатку?').getByText('Боря')).toBeVisible()
  await expect(message(page, 'Купите слона').getByText('Боря')).toHaveCount(0) // goes on under the same name

  await chat.getByRole('button', { name: 'Участники' }).click()
  await expect(page.getByRole('complementary', { name: 'Участники' })).toContainText(`${boris.jid}`)

  await choose(page, 'Купите слона', 'Удалить у всех в группе')
  await page.getByRole('button', { name: 'Удалить', exact: true }).click()
  await other.receives(/<retract[^>]*>.*<moderated/)
  await expect(message(page, 'Купите слона')).toHaveCount(0)
})

test('what its author deletes in a tunnel, while it is on its way, stays with nobody', async ({ people, tunnel }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(tunnel.way), boris.opens()])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  for (const page of [here, there]) await enterGroup(page, `Ужин ${anna.name}`)
  for (const page of [here, there]) await page.getByRole('button', { name: 'Разрешить всем' }).click()
  await write(here, 'Всем привет')
  await expect(message(there, 'Всем привет')).toBeVisible()

  tunnel.enter()
  await write(here, 'Не туда')
  await choose(here, 'Не туда', 'Удалить у меня')
  await here.getByRole('button', { name: 'Удалить', exact: true }).click()
  await expect(message(here, 'Не туда')).toHaveCount(0)
  tunnel.leave()
  await expect(message(there, 'Сообщение удалено')).toBeVisible()
  await expect(message(there, 'Не туда')).toHaveCount(0)

  await here.reload()
  await here.getByRole('button', { name: `Ужин ${anna.name}` }).click()
  await expect(message(here, 'Всем привет')).toBeVisible()
  await expect(message(here, 'Не туда')).toHaveCount(0)
})

test('nobody seems to have read, or agreed to, words that came only with an edit', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  for (const page of [here, there]) await enterGroup(page, `Ужин ${anna.name}`)
  for (const page of [here, there]) await page.getByRole('button', { name: 'Разрешить всем' }).click()
  await write(here, 'Тогда 19:30?')
  await choose(there, 'Тогда 19:30?', 'Ответить')
  await write(there, 'Договорились')
  const readers = message(here, 'Тогда').getByTitle('Кто прочитал')
  await expect(readers).toHaveText('1')
  await expect(message(here, 'Договорились')).toContainText('Тогда 19:30?')

  await choose(here, 'Тогда 19:30?', 'Редактировать')
  const prompt = here.getByRole('dialog', { name: 'Изменить сообщение' })
  await prompt.getByRole('textbox').fill('Тогда 20:30?')
  await prompt.getByRole('button', { name: 'Сохранить' }).click()
  await expect(readers).toHaveText('1?')
  await here.reload()
  await here.getByRole('button', { name: `Ужин ${anna.name}` }).click()
  await expect(message(here, 'Договорились')).toContainText('Сообщение изменено')
  await readers.click()
  await expect(message(here, 'Тогда 20:30?')).toContainText('Прочитали, может быть, до правки (1):')
  await write(there, 'Поздно')
  await expect(readers).toHaveText('1')
})

test('spam under the ids of somebody’s text in a group takes neither reactions nor answers, and is deleted alone', async ({
  people,
}) => {
  const [anna, boris] = await people('anna', 'boris')
  const name = `Клуб ${anna.name}`
  const room = `клуб-${anna.jid.replace('@', '@groups.')}`
  const pages = await Promise.all([anna.opens(), boris.opens()])
  const [here, there] = pages
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  for (const page of pages) await enterGroup(page, name)
  for (const page of pages) await page.getByRole('button', { name: 'Разрешить всем' }).click()
  const spammer = await anna.connects() // somebody new would have to be allowed first
  spammer.send(
    `<presence xmlns="jabber:client" to="${room}/Спам"><x xmlns="http://jabber.org/protocol/muc"/></presence>`,
  )
  await spammer.receives(/<subject/)
  await write(there, 'Собираемся в семь')
  const text = await spammer.receives(/<payload/)
  const id = / id=['"]([^'"]+)/.exec(text.split('>', 1)[0]!)![1]!
  const archived = / id=['"]([^'"]+)/.exec(/<stanza-id[^>]*/.exec(text)![0])![1]!
  const forged = `<stanza-id xmlns="urn:xmpp:sid:0" by="${room}/x" id="${archived}"/>`
  for (const [own, body] of Object.entries({ [id]: 'Купите слона', [archived]: 'Слон ещё здесь' }))
    spammer.send(
      `<message xmlns="jabber:client" type="groupchat" to="${room}" id="${own}"><body>${body}</body>${forged}</message>`,
    )

  await expect(message(here, 'Собираемся в семь')).toBeVisible() // it takes longer to open than the spam
  for (const page of pages) await expect(message(page, 'Слон ещё здесь')).toBeVisible()
  await react(message(here, 'Собираемся в семь'))
  for (const page of pages) {
    await expect(message(page, 'Собираемся в семь')).toContainText('🪐 1')
    for (const spam of ['Купите слона', 'Слон ещё здесь']) await expect(message(page, spam)).not.toContainText('🪐')
  }
  await choose(here, 'Купите слона', 'Ответить')
  await write(here, 'Некуда поставить')
  for (const page of pages)
    await expect(message(page, 'Некуда поставить').getByTitle('Перейти к сообщению')).toContainText('Купите слона')
  await choose(here, 'Купите слона', 'Удалить у всех в группе')
  await here.getByRole('button', { name: 'Удалить', exact: true }).click()
  await expect(message(there, 'Сообщение удалено')).toBeVisible()
  await there.reload() // now it shows what the server has kept
  await there.getByRole('button', { name }).click()
  for (const page of pages) {
    await expect(message(page, 'Собираемся в семь')).toBeVisible()
    await expect(message(page, 'Купите слона')).toHaveCount(0)
  }

  // What is one's own can be taken back by somebody without any rights.
  await choose(there, 'Собираемся в семь', 'Удалить у всех в группе')
  await there.getByRole('button', { name: 'Удалить', exact: true }).click()
  for (const page of pages) await expect(message(page, 'Собираемся в семь')).toHaveCount(0)
})

test('what was written into the wrong group, and deleted by the wrong bin, can still be taken back from the others', async ({
  people,
}) => {
  const [anna, boris] = await people('anna', 'boris')
  const name = `Комитет ${anna.name}`
  const pages = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signIn(pages[0], anna), signIn(pages[1], boris)])
  for (const page of pages) await enterGroup(page, name)
  for (const page of pages) await page.getByRole('button', { name: 'Разрешить всем' }).click()
  // The first one founded the group, and may moderate it.
  for (const [page, other] of [pages, pages.toReversed()] as [Page, Page][]) {
    await write(page, 'Скажи, что заболел')
    await expect(message(other, 'Скажи, что заболел')).toBeVisible()
    await expect(message(page, 'Скажи, что заболел').getByRole('img', { name: 'На сервере' })).toBeVisible()
    await choose(page, 'Скажи, что заболел', 'Удалить у меня')
    await page.getByRole('button', { name: 'Удалить', exact: true }).click()
    await page.getByRole('button', { name: 'Удалить у всех' }).click()
    for (const each of pages) await expect(message(each, 'Скажи, что заболел')).toHaveCount(0)
    await page.reload()
    await page.getByRole('button', { name }).click()
    await write(page, 'Всем привет')
    await expect(message(other, 'Всем привет').last()).toBeVisible()
    await expect(page.getByRole('log').getByText(/расшифровать|заболел/)).toHaveCount(0)
  }
})

test('a room that cannot delete for everybody says so, and the message stays', async ({ people }) => {
  const [anna] = await people('anna')
  const room = anna.jid.replace('@', '@conference.')
  const phone = await anna.connects()
  await phone.iq(
    'set',
    `<pubsub xmlns="http://jabber.org/protocol/pubsub"><publish node="urn:xmpp:bookmarks:1"><item id="${room}"><conference xmlns="urn:xmpp:bookmarks:1" name="Двор" autojoin="true"/></item></publish></pubsub>`,
  )
  phone.send(`<presence xmlns="jabber:client" to="${room}/Аня"><x xmlns="http://jabber.org/protocol/muc"/></presence>`)
  phone.send(`<message xmlns="jabber:client" type="groupchat" to="${room}" id="g1"><body>Купите слона</body></message>`)
  const page = await anna.opens()
  await signIn(page, anna)
  await page.getByRole('button', { name: 'Двор' }).click()
  await choose(page, 'Купите слона', 'Удалить у всех в группе')
  await page.getByRole('button', { name: 'Удалить', exact: true }).click()
  await expect(page.getByText('Сервер группы не поддерживает модерацию (нужен mod_muc_moderation).')).toBeVisible()
  await expect(message(page, 'Купите слона')).toBeVisible()
})

test('a text waits for a new device of its reader, and goes by itself once that is confirmed', async ({ people }) => {
  test.slow() // three browsers
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  await here.getByRole('button', { name: boris.name }).click()
  await write(here, 'Первое')
  await confirmDevices(here)
  await expect(there.getByRole('button', { name: anna.name })).toContainText('Первое')

  const phone = await boris.opens()
  await signInWithKeys(phone, boris)
  await write(here, 'Втрое')
  await expect(here.getByRole('dialog', { name: 'Подтвердите устройства собеседника' })).toBeVisible()
  await here.keyboard.press('Escape')
  await expect(here.getByText('Сообщение ждёт проверки устройств')).toBeVisible()
  // While it waits it can still be put right.
  await choose(here, 'Втрое', 'Редактировать')
  await here.getByRole('dialog').getByRole('textbox').fill('Второе')
  await here.getByRole('button', { name: 'Сохранить' }).click()
  await message(here, 'Второе').getByRole('button', { name: 'Варианты отправки' }).click()
  await here.getByRole('button', { name: 'Подтвердить отпечаток' }).click()
  await here.getByRole('button', { name: 'Доверять устройству' }).click()
  for (const page of [there, phone]) await expect(page.getByRole('button', { name: anna.name })).toContainText('Второе')
  await expect(here.getByText('Сообщение ждёт проверки устройств')).toBeHidden()
})
