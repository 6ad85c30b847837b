import type { Page } from '@playwright/test'
import { fillArchive } from '../space/fullArchive'
import { confirmDevices } from './support/devices'
import { attach } from './support/files'
import { enterGroup } from './support/groups'
import { expect, type Someone, test } from './support/journey'
import { signIn, signInWithKeys } from './support/signIn'

const rowOf = (page: Page, chat: string) => page.locator('.chat-row', { has: page.getByText(chat, { exact: true }) })

async function write(page: Page, text: string): Promise<void> {
  await page.getByLabel('Сообщение', { exact: true }).fill(text)
  await page.getByLabel('Сообщение', { exact: true }).press('Enter')
}

const mark = (page: Page, state: string) => page.getByRole('log').getByRole('img', { name: state, exact: true })

async function inGroup(person: Someone, name: string): Promise<Page> {
  const page = await person.opens()
  await signInWithKeys(page, person)
  await enterGroup(page, name)
  return page
}

/** Two who let each other read, in a new group. */
async function twoInGroup(founder: Someone, friend: Someone): Promise<{ name: string; here: Page; there: Page }> {
  const name = `Семья ${founder.name}`
  const here = await inGroup(founder, name)
  const there = await inGroup(friend, name)
  for (const page of [here, there]) await page.getByRole('button', { name: 'Разрешить всем' }).click()
  return { name, here, there }
}

test('what is written before its readers ever came waits for them', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const name = `Дача ${anna.name}`
  const here = await inGroup(anna, name)
  await write(here, 'Кто едет?')
  await expect(mark(here, 'Ждём участников – отправим сами')).toBeVisible()

  await rowOf(here, boris.name).click()
  await write(here, 'Привет')
  const waiting = here.getByRole('dialog', { name: 'Сообщение ждёт собеседника' })
  await expect(waiting).toContainText('Собеседник ещё не входил в программу.')
  await expect(waiting).not.toContainText('отпечаток')
  await here.keyboard.press('Escape')
  await expect(mark(here, 'Ждём собеседника – отправим сами')).toBeVisible()
  await attach(here, 'билет.pdf', Buffer.from('%PDF-1.4'))
  await expect(here.getByText(/^Файл сохранён, отправим сами: Собеседник ещё не входил/)).toBeVisible()

  const there = await boris.opens()
  await signIn(there, boris)
  await rowOf(there, anna.name).click()
  await expect(there.getByTitle('Скачать вложение')).toContainText('билет.pdf')
  await here.getByRole('button', { name: 'Варианты отправки' }).click()
  await confirmDevices(here)
  await expect(there.getByRole('log').getByText('Привет')).toBeVisible()

  await enterGroup(there, name)
  await rowOf(here, name).click()
  await here.getByRole('button', { name: 'Позже' }).click()
  await expect(mark(here, 'Ждём подтверждения участников')).toBeVisible()
  await here.getByRole('button', { name: 'Проверить участников' }).click()
  await here.getByRole('button', { name: 'Разрешить всем' }).click()
  await expect(there.getByRole('log').getByText('Кто едет?')).toBeVisible()
})

test('a text to a friend who never signed in is marked in the list, and leads to what it waits for', async ({
  people,
}) => {
  const [anna, boris] = await people('anna', 'boris')
  const here = await anna.opens()
  await signInWithKeys(here, anna)
  await rowOf(here, boris.name).click()
  await write(here, 'Ты уже тут?')
  await here.getByRole('button', { name: 'Готово' }).click()
  await rowOf(here, 'Избранное').click()
  const row = rowOf(here, boris.name)
  await expect(row.getByRole('img', { name: 'Ждём собеседника – отправим сами' })).toBeVisible()
  const there = await boris.opens()
  await signIn(there, boris)
  const notice = here.getByRole('alert').filter({ hasText: `${boris.name} уже здесь. Сверьте отпечаток` })
  await expect(row.getByRole('img', { name: 'Ждём подтверждения устройств' })).toBeVisible()
  await notice.getByRole('button', { name: 'Проверить' }).click()
  await confirmDevices(here)
  await there.getByRole('button', { name: anna.name }).click()
  await expect(there.getByRole('log').getByText('Ты уже тут?')).toBeVisible()
  await expect(row.locator('.delivery')).toHaveCount(0)
})

test('a text waits for the decision about each device, whether that is yes or no', async ({ people }) => {
  test.slow() // three browsers
  const [anna, boris] = await people('anna', 'boris')
  const [here, there, stolen] = await Promise.all([anna.opens(), boris.opens(), boris.opens()])
  await Promise.all([signInWithKeys(here, anna), signInWithKeys(there, boris), signInWithKeys(stolen, boris)])
  await rowOf(here, boris.name).click()
  await write(here, 'Первое')
  const devices = here.getByRole('dialog', { name: 'Подтвердите устройства собеседника' })
  await devices.getByRole('button', { name: 'Подтвердить отпечаток' }).first().click()
  await here.getByRole('button', { name: 'Доверять устройству' }).click()
  await expect(devices.getByText('🛡 Проверено')).toBeVisible()
  const other = devices.getByRole('listitem').filter({ hasNotText: 'Проверено' })
  await other.getByRole('button', { name: 'Не доверять' }).click()
  await expect(here.getByRole('img', { name: 'На сервере' })).toBeVisible()
})

test('a stranger in a group reads nothing unless he is let in; a friend is let in without him', async ({ people }) => {
  test.slow() // three browsers
  const [anna, boris, vera] = await people('anna', 'boris', 'vera')
  const [gleb] = await people('gleb')
  const { name, here, there } = await twoInGroup(anna, boris)
  const room = `семья-${anna.jid.replace('@', '@groups.')}`

  const stranger = await gleb.connects()
  const rooms = await stranger.iq('get', '<query xmlns="http://jabber.org/protocol/disco#items"/>', room.split('@')[1])
  expect(rooms).not.toContain(room)
  stranger.send(
    `<presence xmlns="jabber:client" to="${room}/Глеб"><x xmlns="http://jabber.org/protocol/muc"/></presence>`,
  )
  await expect(here.getByText(`Вас пока не читают: ${gleb.jid}`)).toBeVisible()
  await write(here, 'Ужин в семь')
  await here.getByRole('button', { name: 'Позже' }).click()
  await expect(there.getByRole('log').getByText('Ужин в семь')).toBeVisible()
  const keysFor = (await stranger.receives(/<encrypted/)).match(/<key [^>]*/g)!.join()
  expect(keysFor).toContain(boris.jid)
  expect(keysFor).not.toContain(gleb.jid)

  const far = await inGroup(vera, name)
  await write(here, 'Хлеб есть?')
  await here.getByRole('button', { name: 'Позже' }).click()
  await expect(far.getByRole('log')).toContainText('он ещё не разрешил вам читать его сообщения.')
  await here.getByRole('button', { name: 'Проверить участников' }).click()
  const members = here.getByRole('dialog').getByRole('listitem')
  await members.filter({ hasText: vera.jid }).getByRole('button', { name: 'Разрешить' }).click()
  await expect(members.filter({ hasText: vera.jid })).toContainText('Разрешено')
  await here.getByRole('button', { name: 'Позже' }).click()
  await write(here, 'Вера, и ты приходи')
  await expect(far.getByRole('log').getByText('Вера, и ты приходи')).toBeVisible()
  await expect(here.getByText(`Вас пока не читают: ${gleb.jid}`)).toBeVisible()

  await here.getByRole('button', { name: 'Проверить участников' }).click()
  await here.getByRole('button', { name: 'Разрешить всем' }).click()
  await write(here, 'И Глеб')
  await expect(far.getByRole('log').getByText('И Глеб')).toBeVisible()
  await expect(here.getByText(`Вас пока не читают: ${gleb.jid} (добавьте друг друга`)).toBeVisible()
})

test('whoever answers a newcomer is asked about him first, and the newcomer reads the answer', async ({ people }) => {
  test.slow() // three browsers
  const [anna, boris, vera] = await people('anna', 'boris', 'vera')
  const { name, here, there } = await twoInGroup(anna, boris)
  await write(here, 'Всем привет')
  await expect(there.getByRole('log').getByText('Всем привет')).toBeVisible()

  const far = await inGroup(vera, name)
  await far.getByRole('button', { name: 'Разрешить всем' }).click()
  await write(far, 'Когда ужин?')
  await expect(here.getByRole('log').getByText('Когда ужин?')).toBeVisible()
  await write(here, 'В семь')
  await here.getByRole('dialog').getByRole('button', { name: 'Разрешить всем' }).click()
  for (const page of [there, far]) await expect(page.getByRole('log').getByText('В семь')).toBeVisible()
  await expect(here.getByText(/^Написанное раньше не прочитают/)).toBeHidden()
})

test('what is forwarded into a group waits for the question about a friend who has come since', async ({ people }) => {
  test.slow() // three browsers
  const [anna, boris, vera] = await people('anna', 'boris', 'vera')
  const { name, here, there } = await twoInGroup(anna, boris)
  await rowOf(here, 'Избранное').click()
  await write(here, 'Лесная, 3')
  const far = await inGroup(vera, name)
  await far.getByRole('button', { name: 'Разрешить всем' }).click()

  await here.getByRole('log').getByText('Лесная, 3').click({ button: 'right' })
  await here.getByRole('menuitem', { name: 'Переслать' }).click()
  await here.waitForTimeout(500) // a second press so soon would choose nobody
  await here.getByRole('menuitem', { name }).press('Enter')
  await here.getByRole('alert').filter({ hasText: name }).getByRole('button', { name: 'Проверить' }).click()
  await here.getByRole('dialog').getByRole('button', { name: 'Разрешить всем' }).click()
  for (const page of [there, far]) await expect(page.getByRole('log').getByText('Лесная, 3')).toBeVisible()
})

test('while a full disk takes no keys, texts wait in order, and nothing offers to send them in the clear', async ({
  people,
}) => {
  const [anna, boris] = await people('anna', 'boris')
  const there = await boris.opens()
  await signInWithKeys(there, boris)
  const { page: here, shell } = await anna.opensDesktop()
  await signIn(here, anna)
  await rowOf(here, boris.name).click()
  await write(here, 'Привет')
  await confirmDevices(here)
  await rowOf(there, anna.name).click()
  await expect(there.getByRole('log').getByText('Привет')).toBeVisible()

  shell.answers.set('omemoSave', { ok: false })
  for (const text of ['Раз', 'Два', 'Три', 'Четыре']) await write(here, text)
  const waiting = mark(here, 'Проверьте место на диске – отправим сами')
  await expect(waiting.nth(2)).toBeVisible() // the first text may still leave
  await expect(here.getByRole('button', { name: 'Варианты отправки' })).toBeHidden()
  await expect(here.getByRole('dialog')).toBeHidden()
  shell.answers.delete('omemoSave')
  await expect(there.locator('.msg-text')).toHaveText(['Привет', 'Раз', 'Два', 'Три', 'Четыре'], { timeout: 60_000 })
})

test('while the server has no room for them, texts wait, and go out in order by themselves', async ({
  people,
  space,
}) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signInWithKeys(here, anna), signInWithKeys(there, boris)])
  await rowOf(here, boris.name).click()
  await rowOf(there, anna.name).click()
  await write(here, 'Привет')
  await confirmDevices(here)
  await expect(there.getByRole('log').getByText('Привет')).toBeVisible()

  const makeRoom = await fillArchive(space)
  await write(here, 'Раз')
  await write(here, 'Два')
  await expect(mark(here, 'На сервере нет места – отправим сами')).toHaveCount(2)
  await attach(here, 'билет.pdf', Buffer.from('%PDF-1.4'))
  await expect(here.getByText(/^Файл сохранён, отправим сами: .*нет места для файлов/)).toBeVisible()
  await makeRoom()
  await expect(there.locator('.msg-text')).toHaveText(['Привет', 'Раз', 'Два'], { timeout: 60_000 })
  await expect(there.getByTitle('Скачать вложение')).toContainText('билет.pdf')
})
