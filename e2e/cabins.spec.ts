import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from '@playwright/test'
import {
  cabinsOf,
  createCabin,
  createDescribed,
  describeCabin,
  endAccess,
  openSection,
  removeCabin,
  rowOf,
  says,
} from './support/cabinScreens'
import { expect, test } from './support/journey'
import type { RawClient } from './support/rawClient'
import { signInWithKeys, untilRemembered } from './support/signIn'

const phone = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true }

/** The room itself asks for the PIN from now on. */
async function demandPin(owner: RawClient, pin: string): Promise<void> {
  const list = await owner.iq('get', '<private-cabins xmlns="urn:tremzor:group-cabins:1"/>', 'groups.kavinta.test')
  const room = /music-[0-9a-f-]{36}@groups\.kavinta\.test/.exec(list)![0]
  const field = (name: string, value: string) => `<field var="${name}"><value>${value}</value></field>`
  const form = [
    field('FORM_TYPE', 'http://jabber.org/protocol/muc#roomconfig'),
    field('muc#roomconfig_passwordprotectedroom', '1'),
    field('muc#roomconfig_roomsecret', pin),
  ]
  const query = `<x xmlns="jabber:x:data" type="submit">${form.join('')}</x>`
  await owner.iq('set', `<query xmlns="http://jabber.org/protocol/muc#owner">${query}</query>`, room)
}

/** Once, just before a new room gets the form that closes it to strangers. The answer tells which room. */
async function breakLineBeforeForm(page: Page): Promise<() => string> {
  let open = ''
  await page.routeWebSocket(/xmpp-websocket/, (socket) => {
    const server = socket.connectToServer()
    socket.onMessage((frame) => {
      const room = /to="(music-[^"]+)".*muc#roomconfig/s.exec(String(frame))?.[1]
      if (open || !room) return server.send(frame)
      open = room
      void socket.close()
    })
  })
  return () => open
}

const filesWith = (folder: string, text: string): string[] =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter((file) => readFileSync(file).includes(text))

test('a cabin is made and entered once, asks for its PIN, and closes to a guest on all his devices', async ({
  people,
  space,
}) => {
  test.setTimeout(300_000)
  const [anna, boris] = await people('anna', 'boris')
  const her = await anna.opens({ viewport: { width: 1280, height: 800 } })
  const openRoom = await breakLineBeforeForm(her)
  await her.reload()
  const his = await boris.opens(phone)
  await Promise.all([signInWithKeys(her, anna), signInWithKeys(his, boris)])
  await openSection(her)
  await describeCabin(her, 'Sonata-7', [boris])
  await her.getByRole('button', { name: 'Создать', exact: true }).click()
  await says(her, 'Каюту не удалось закрыть. Попробуйте ещё раз.')
  const client = await anna.connects()
  const question = '<query xmlns="http://jabber.org/protocol/disco#info"/>'
  const lookForRoom = () => client.iq('get', question, openRoom()).catch(String)
  await expect.poll(lookForRoom, { timeout: 30_000 }).toContain('item-not-found')
  await createDescribed(her, 'Sonata-7')
  await expect(cabinsOf(her)).toHaveCount(1)

  await openSection(his)
  await rowOf(his, 'Sonata-7').dblclick()
  expect(filesWith(space.folder, 'Sonata-7')).toEqual([])
  await expect(rowOf(his, 'Sonata-7')).toContainText('вы здесь')
  await his.getByRole('button', { name: 'Открыть каюту', exact: true }).click()
  await his.getByRole('button', { name: 'Разрешить всем' }).click()
  await says(his, '2 / 10 в голосе')

  // Steps back: the chat, the cabin, the section.
  const chat = his.getByRole('button', { name: 'Чат каюты', exact: true })
  await chat.click()
  await expect(chat).toHaveAttribute('aria-expanded', 'true')
  await his.goBack()
  await expect(chat).toHaveAttribute('aria-expanded', 'false')
  await his.goBack()
  await expect(rowOf(his, 'Sonata-7')).toContainText('вы здесь')
  await his.goBack()
  await expect(his.getByRole('button', { name: 'Чаты' })).toHaveAttribute('aria-current', 'page')
  await his.getByRole('button', { name: 'Открыть каюту «Sonata-7»' }).click()
  await says(his, '2 / 10 в голосе')

  await demandPin(client, '4729')
  const second = await boris.opens()
  await signInWithKeys(second, boris)
  await openSection(second)
  await rowOf(second, 'Каюта').click()
  const prompt = second.getByRole('dialog', { name: 'Пинкод каюты «Каюта»' })
  await prompt.getByRole('textbox').fill('12')
  await prompt.getByRole('button', { name: 'Войти' }).click()
  await says(second, 'Пинкод – 4 цифры')
  await prompt.getByRole('textbox').fill('4729')
  await prompt.getByRole('button', { name: 'Войти' }).click()
  await expect(rowOf(second, 'Каюта')).toContainText('вы здесь')

  await rowOf(her, 'Sonata-7').click()
  await endAccess(her, boris)
  await says(her, `Доступ снят: ${boris.name}`)
  await says(his, 'Вас убрали из каюты «Sonata-7»')
  for (const page of [his, second]) await says(page, 'Кают пока нет.')
})

/** As a service that is newer than the program, or broken. */
async function garbleCabinList(page: Page): Promise<void> {
  await page.routeWebSocket(/xmpp-websocket/, (socket) => {
    const server = socket.connectToServer()
    server.onMessage((frame) => {
      const isList = String(frame).includes('<private-cabins')
      socket.send(isList ? String(frame).replace(/music-[0-9a-f-]{36}/g, (room) => room.toUpperCase()) : frame)
    })
  })
}

test('names stay, the head of the space removes what is not his, and a circle has its own cabin', async ({
  people,
  space,
}) => {
  test.setTimeout(300_000)
  const [anna, boris, vera] = await people('anna', 'boris', 'vera')
  const [her, his, hers] = await Promise.all([anna.opens(), boris.opens(phone), vera.opens()])
  await Promise.all([signInWithKeys(her, anna), signInWithKeys(his, boris), signInWithKeys(hers, vera)])
  for (const page of [her, his, hers]) await openSection(page)
  await Promise.all([createCabin(her, 'Альфа', [boris]), createCabin(hers, 'Бета', [anna, boris])])
  for (const name of ['Альфа', 'Бета']) await expect(rowOf(his, name)).toBeVisible()
  await untilRemembered(his)
  await garbleCabinList(his)
  await his.reload()
  await openSection(his)
  for (const name of ['Альфа', 'Бета']) await expect(rowOf(his, name)).toBeVisible()
  await says(his, 'Список обновлён не полностью. Сохранённые каюты оставлены – попробуйте снова.')

  const logged: string[] = []
  her.on('console', (line) => logged.push(line.text()))
  await her
    .getByRole('button', { name: /паспорт/i })
    .first()
    .click()
  await her.getByText('Управление пространством').click()
  const password = her.getByLabel('Мастер-пароль', { exact: true })
  const confirm = her.getByRole('button', { name: 'Подтвердить' })
  await password.fill('Nebula-42')
  await confirm.click()
  await says(her, 'Мастер-пароль не подошёл')
  await expect(password).toHaveValue('')
  await password.fill('master')
  await confirm.click()
  await says(her, 'Вы глава этого пространства – до выхода из аккаунта.')
  const stored = await her.evaluate(() => Object.values(localStorage).join())
  expect(logged.join() + stored).not.toMatch(/\bmaster\b|Nebula-42/)
  await openSection(her)
  await her.getByRole('button', { name: 'К списку' }).click()
  await removeCabin(her, 'Бета')
  await says(hers, 'Каюту «Бета» удалили')

  await space.control('circle', `Экипаж ${anna.name} ${boris.name}`)
  await rowOf(her, 'Экипаж').click({ button: 'right' })
  await expect(her.getByRole('menuitem')).toHaveText(['Войти'])
  await her.getByRole('menuitem', { name: 'Войти' }).click()
  await expect(rowOf(her, 'Экипаж')).toContainText('вы здесь')
  await rowOf(her, 'Экипаж').click()
  await her.getByRole('button', { name: 'Разрешить всем' }).click()
  await her.getByRole('button', { name: 'Ещё о каюте' }).click()
  await her.getByRole('button', { name: 'Участники круга' }).click()
  const circle = her.getByRole('dialog', { name: 'Контакты' })
  for (const name of ['Вы', boris.name]) await expect(circle.getByText(name, { exact: true })).toBeVisible()
  await circle.getByRole('button', { name: 'Готово' }).click()
  await space.control('circle', `Экипаж ${boris.name}`)
  await says(her, 'Вас убрали из каюты «Экипаж»')
  await expect(cabinsOf(her)).toHaveCount(1)
})

test('a cabin for oneself has its name on the other devices too, also where one was away', async ({ people }) => {
  test.slow()
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = [await anna.opens(), await anna.opens(phone)]
  await signInWithKeys(here, anna)
  await signInWithKeys(there, anna)
  await openSection(here)
  await createCabin(here, 'Кладовая') // before the other device is confirmed
  await here.getByRole('button', { name: 'Выйти из каюты' }).click()
  await here.getByRole('button', { name: /^Чаты/ }).click()
  await here.getByRole('button', { name: boris.name }).click()
  await here.getByRole('button', { name: 'Настройки шифрования' }).click()
  await here.getByRole('listitem').getByRole('button', { name: 'Проверить', exact: true }).click()
  await here.getByRole('button', { name: 'Отпечатки совпадают' }).click()
  await here.getByRole('dialog', { name: 'Параметры' }).getByRole('button', { name: 'Закрыть' }).click()

  await openSection(here)
  await createCabin(here, 'Мастерская')
  await openSection(there)
  await expect(rowOf(there, 'Мастерская')).toBeVisible()
  await untilRemembered(there)
  const address = there.url()
  await there.goto('about:blank')
  await here.getByRole('button', { name: 'Выйти из каюты' }).click()
  await createCabin(here, 'Тихая')
  await there.goto(address)
  await openSection(there)
  await expect(cabinsOf(there)).toHaveCount(3)
  for (const name of ['Тихая', 'Кладовая']) await expect(rowOf(there, name)).toBeVisible()
})
