import { middleOf } from './support/fingers'
import { expect, test } from './support/journey'
import { signIn } from './support/signIn'

const text = (to: string, body: string) =>
  `<message xmlns="jabber:client" type="chat" to="${to}"><body>${body}</body></message>`

test('the list shows who writes, counts what is unread and finds it again', async ({ people }) => {
  const [anna, boris, clara] = await people('anna', 'boris', 'clara')
  const page = await anna.opens()
  await signIn(page, anna)
  await expect(page.getByRole('button', { name: 'Избранное Заметки для себя' })).toBeVisible()

  const other = await boris.connects()
  const row = page.getByRole('button', { name: boris.name })
  other.send(
    `<message xmlns="jabber:client" type="chat" to="${anna.jid}"><composing xmlns="http://jabber.org/protocol/chatstates"/></message>`,
  )
  await expect(row).toContainText('печатает…')
  for (const body of ['Привет', 'Встречаемся у большого камня', 'В семь']) other.send(text(anna.jid, body))
  await expect(row).toContainText('В семь')
  await expect(row.getByLabel('непрочитанных: 3')).toBeVisible()

  await page.getByRole('searchbox').fill('КАМНЯ')
  await expect(page.getByText('Среди чатов – ничего')).toBeVisible()
  await page.getByTitle(`Открыть сообщение в чате «${boris.name}»`).click()
  await expect(
    page.getByRole('region', { name: boris.name }).getByText('Встречаемся у большого камня'),
  ).toBeInViewport()
  await page.getByRole('searchbox').fill('')
  await expect(row.getByLabel(/непрочитанных/)).toBeHidden()

  // Her text comes in while he presses her chat, which belongs above the other one then.
  const hers = page.getByRole('button', { name: clara.name })
  await page.waitForTimeout(500) // the found text lay there: it would be the second half of that press
  await page.mouse.move(...(await middleOf(hers)))
  await page.mouse.down()
  const third = await clara.connects()
  third.send(text(anna.jid, 'Я уже там'))
  await expect(hers).toContainText('Я уже там')
  await page.mouse.up()
  await expect(page.getByRole('region', { name: clara.name })).toBeVisible()
  await expect(page.locator('.chat-row', { hasNotText: 'Избранное' }).first()).toContainText(clara.name)

  for (const name of ['Ещё', 'Меню: новый разговор, группа, архив']) {
    await page.getByRole('button', { name }).click()
    await expect(page.getByRole('menu')).toBeVisible()
    await page.getByRole('button', { name }).click()
    await expect(page.getByRole('menu')).toBeHidden()
  }
})

test('strangers become contacts only when both want it', async ({ people }) => {
  const [anna] = await people('anna')
  const [vera] = await people('vera')
  const page = await anna.opens()
  await signIn(page, anna)
  const other = await vera.connects()
  other.send(`<presence xmlns="jabber:client" type="subscribe" to="${anna.jid}"/>`)
  await expect(page.getByText(`${vera.name} хочет добавить вас в контакты`)).toBeVisible()
  await page.getByRole('button', { name: 'Принять' }).click()
  await other.receives(new RegExp(`<presence [^>]*from=['"]${anna.jid}/`)) // only contacts see each other
  await expect(page.getByText('хочет добавить вас')).toBeHidden()
})

test('a plain name is someone in the space that one is signed in at', async ({ people }) => {
  const [anna] = await people('anna')
  const [gleb] = await people('gleb')
  const third = await gleb.connects()
  const page = await anna.opens()
  // The page starts out set for another space.
  const settings = JSON.stringify({ state: { xmppDomain: 'elsewhere.test' }, version: 0 })
  await page.evaluate((stored) => localStorage.setItem('tremzorchat-settings', stored), settings)
  await page.reload()
  await expect(page.getByLabel('Домен сервера')).toHaveValue('elsewhere.test')
  await page.getByLabel('Домен сервера').fill('kavinta.test')
  await signIn(page, anna)

  await page.getByRole('button', { name: 'Меню: новый разговор, группа, архив' }).click()
  await page.getByRole('menuitem', { name: 'Поиск контактов' }).click()
  await page.getByPlaceholder('адрес: имя@сервер').fill('Глеб Иванов')
  await page.keyboard.press('Enter')
  await expect(page.getByText('Это не похоже на адрес.')).toBeVisible()
  await page.getByPlaceholder('адрес: имя@сервер').fill(` ${gleb.name} `)
  await page.keyboard.press('Enter')
  await third.receives(/<presence[^>]*type=['"]subscribe['"]/)
  await expect(page.getByRole('button', { name: gleb.name })).toBeVisible()
})

test('a new group opens at once; a fourth one is refused, but for a friend’s', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const page = await anna.opens()
  await signIn(page, anna)
  const create = async (name: string, made: number) => {
    await page.getByRole('button', { name: 'Меню: новый разговор, группа, архив' }).click()
    await page.getByRole('menuitem', { name: 'Создать канал или чат' }).click()
    await expect(page.getByText(`Группы ${made}/3 · Каналы 0/1`)).toBeVisible()
    await page.keyboard.type(name)
    await page.getByRole('button', { name: 'Создать', exact: true }).click()
  }
  for (const [n, name] of ['Дача', 'Семья', 'Music'].entries()) {
    await create(`${name} ${anna.name}`, n)
    await expect(page.getByRole('region', { name: `${name} ${anna.name}` })).toBeVisible()
    await expect(page.getByRole('complementary').getByTitle('Группа')).toHaveCount(n + 1)
  }
  const elsewhere = await anna.connects()
  const room = `дача-${anna.name}@groups.kavinta.test`
  elsewhere.send(
    `<presence xmlns="jabber:client" to="${room}/raw"><x xmlns="http://jabber.org/protocol/muc"/></presence>`,
  )
  await elsewhere.receives(new RegExp(`<subject>Дача ${anna.name}</subject>`))

  await page.getByRole('searchbox').fill('коллег')
  await create('Работа', 3)
  await expect(page.getByText('Лимит: не больше 3 чатов/групп')).toBeVisible()
  await expect(page.getByPlaceholder('Название группы')).toHaveValue('Работа')

  const friend = await boris.connects()
  const his = `гараж-${boris.name}`
  friend.send(
    `<presence xmlns="jabber:client" to="${his}@groups.kavinta.test/b"><x xmlns="http://jabber.org/protocol/muc"/></presence>`,
  )
  await friend.receives(/code=['"]201['"]/)
  friend.send(
    `<iq xmlns="jabber:client" type="set" id="new" to="${his}@groups.kavinta.test"><query xmlns="http://jabber.org/protocol/muc#owner"><x xmlns="jabber:x:data" type="submit"/></query></iq>`,
  )
  await friend.receives(/<iq[^>]*id=['"]new['"]/)
  await page.getByPlaceholder('Название группы').fill(his)
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Войти', exact: true }).click()
  await expect(page.getByRole('region', { name: his })).toBeVisible()
})

test('whoever is sought is found by the sound of the name, also in the archive and without a chat', async ({
  people,
}) => {
  const [anna, boris, clara] = await people('anna', 'boris', 'clara')
  const page = await anna.opens()
  await signIn(page, anna)
  const row = (name: string) => page.getByRole('button', { name })
  const choose = async (name: string, item: string) => {
    await row(name).click({ button: 'right' })
    await page.getByRole('menuitem', { name: item }).click()
  }
  await choose(boris.name, 'В архив')
  await choose(clara.name, 'Удалить чат (у меня)')
  await page.getByRole('dialog', { name: 'Удалить чат' }).getByRole('button', { name: 'Удалить' }).click()
  await expect(row(clara.name)).toBeHidden()

  await page.getByRole('searchbox').fill('Борис')
  await expect(row(boris.name)).toBeVisible()
  await page.getByRole('searchbox').fill('Клара')
  await page.keyboard.press('Enter')
  await expect(page.getByRole('region', { name: clara.name })).toBeVisible()
  await expect(row('Избранное')).toBeVisible() // or whoever writes now would stand nowhere
  await expect(row(boris.name)).toBeHidden()

  // A name that nobody has may be a group's. As a login, its Russian letters would lead to nobody.
  await page.getByRole('searchbox').fill('Игорь')
  await expect(page.getByRole('button', { name: 'Войти в группу' })).toBeVisible()
  await page.getByRole('button', { name: 'Добавить контакт' }).click()
  await page.keyboard.press('Enter')
  await page.getByRole('dialog').filter({ hasText: 'латинскими' }).getByRole('button', { name: 'Отмена' }).click()
  await expect(page.getByPlaceholder('адрес: имя@сервер')).toHaveValue('Игорь')
  await page.keyboard.press('Escape')
  await page.getByRole('searchbox').fill('')

  // What comes for an archived chat is told in the list, until it has been read.
  const other = await boris.connects()
  other.send(text(anna.jid, 'Ты где?'))
  await row(boris.name).click()
  await expect(page.getByRole('region', { name: boris.name })).toBeVisible()
  await expect(row(boris.name)).toBeVisible()
  await row(clara.name).click()
  await expect(row(boris.name)).toBeHidden()
  await expect(page.getByRole('textbox', { name: 'Сообщение', exact: true })).toBeFocused() // a frame after it opened

  // Nobody has that name. Whoever only wrote it isn't meant.
  await page.getByRole('searchbox').fill('где')
  await expect(page.getByRole('button', { name: 'Ты где?' })).toBeVisible()
  await page.keyboard.press('Enter')
  await expect(page.getByRole('searchbox')).toBeFocused()
  await expect(page.getByRole('region', { name: clara.name })).toBeVisible()
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await expect(page.getByRole('region', { name: boris.name })).toBeVisible()

  // What one begins to answer there stays in sight until the chat is put away again.
  const photo = { name: 'Дом.png', mimeType: 'image/png', buffer: await page.screenshot() }
  await page.locator('.composer input[type=file]').setInputFiles(photo)
  await expect(page.getByRole('img', { name: photo.name })).toBeVisible()
  await page.getByRole('searchbox').fill('')
  await row(clara.name).click()
  await expect(row(boris.name)).toContainText('1 фото')
  await page.reload()
  await expect(row(boris.name)).toContainText('1 фото')
  await choose(boris.name, 'Вернуть из архива')
  await choose(boris.name, 'В архив')
  await expect(row(boris.name)).toBeHidden()
})

test('chats are sorted into folders and the archive, renamed and deleted', async ({ people }) => {
  const [anna, boris, clara] = await people('anna', 'boris', 'clara')
  const page = await anna.opens()
  await signIn(page, anna)
  const row = (name: string) => page.getByRole('button', { name })
  const choose = async (name: string, item: string) => {
    await row(name).click({ button: 'right' })
    await page.getByRole('menuitem', { name: item }).click()
  }

  await choose(boris.name, 'В папку…')
  await page.getByRole('menuitem', { name: 'Новая папка…' }).click()
  await page.getByRole('textbox', { name: 'Название папки' }).fill('Соседи')
  await page.keyboard.press('Enter')
  await page.getByRole('tab', { name: 'Соседи' }).click()
  await expect(row(clara.name)).toBeHidden()
  await choose(boris.name, 'Переименовать')
  await page.getByRole('textbox', { name: 'Имя контакта' }).fill('Боря снизу')
  await page.keyboard.press('Enter')
  await expect(row('Боря снизу')).toBeVisible()

  // Without its folder the chat is still there.
  await page.getByRole('tab', { name: 'Соседи' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Удалить папку (чаты останутся)' }).click()
  await expect(row(clara.name)).toBeVisible()

  await choose('Боря снизу', 'В архив')
  await expect(row('Боря снизу')).toBeHidden()
  await page.getByRole('button', { name: 'Меню: новый разговор, группа, архив' }).click()
  await page.getByRole('menuitem', { name: 'Архив' }).click()
  await choose('Боря снизу', 'Удалить чат (у меня)')
  await page.getByRole('dialog', { name: 'Удалить чат' }).getByRole('button', { name: 'Удалить' }).click()
  await expect(page.getByText('В архиве пусто')).toBeVisible()
  await page.getByRole('button', { name: 'Выход' }).click()
  await expect(row(clara.name)).toBeVisible()
})

test('the list keeps the width that the user gave it, and cuts no name', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const page = await anna.opens()
  await signIn(page, anna)
  const edge = page.getByRole('separator', { name: 'Ширина списка диалогов' })
  const width = async () => (await page.getByRole('complementary', { name: 'Чаты' }).boundingBox())!.width
  await expect(page.getByRole('button', { name: boris.name })).toBeVisible()
  expect(await width()).toBe(280)
  await edge.hover({ position: { x: 4, y: 300 } })
  await page.mouse.down()
  await page.mouse.move((await edge.boundingBox())!.x + 4 + 60, 300)
  await expect.poll(width).toBe(340)
  await page.keyboard.press('Escape')
  await expect.poll(width).toBe(280)
  await page.mouse.up()
  await edge.press('Shift+ArrowRight')
  expect(await width()).toBe(304)

  await page.reload()
  await expect.poll(width).toBe(304)
  await page.getByRole('button', { name: boris.name }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Переименовать' }).click()
  const long = 'Борис Владиславович Преображенский-Заозёрный'
  await page.getByRole('textbox', { name: 'Имя контакта' }).fill(long)
  await page.keyboard.press('Enter')
  await expect.poll(width).toBeGreaterThan(340)
  const title = page.getByRole('complementary').getByText(long)
  expect(await title.evaluate((element) => element.scrollWidth - element.clientWidth)).toBe(0)
})

test('a wallpaper is made smaller, and has room where local storage is full', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const page = await anna.opens()
  await signIn(page, anna)
  const menuItem = async (name: string) => {
    await page.getByRole('button', { name: boris.name }).click({ button: 'right' })
    await page.getByRole('menuitem', { name }).click()
  }
  const chooseWallpaper = async (spots: number) => {
    const picture = await page.evaluate(async (count) => {
      const canvas = new OffscreenCanvas(3000, 1500)
      const pen = canvas.getContext('2d')!
      for (let n = 0; n < count; n++) {
        pen.fillStyle = `hsl(${(n * 37) % 360} 60% 50%)`
        pen.fillRect((n * 997) % 3000, (n * 577) % 1500, 90, 60)
      }
      const file = await canvas.convertToBlob({ type: 'image/jpeg', quality: 1 })
      return [...new Uint8Array(await file.arrayBuffer())]
    }, spots)
    const chooser = page.waitForEvent('filechooser')
    await menuItem('Фон чата…')
    await (await chooser).setFiles({ name: 'sea.jpg', mimeType: 'image/jpeg', buffer: Buffer.from(picture) })
  }
  const picture = () =>
    page.locator('.chat-area').evaluate(async (area) => {
      const source = /"(blob:[^"]+)"/.exec(getComputedStyle(area).backgroundImage)?.[1]
      if (!source) return undefined
      const image = new Image()
      image.src = source
      await image.decode()
      return { source, width: image.naturalWidth }
    })

  await page.evaluate(() => {
    for (let size = 2 ** 22; size >= 1; size /= 2) {
      try {
        for (let n = 0; ; n++) localStorage.setItem(`filler ${size} ${n}`, 'x'.repeat(size))
      } catch {
        // no room for one more of this size
      }
    }
  })
  await page.getByRole('button', { name: boris.name }).click()
  await chooseWallpaper(100)
  await expect.poll(picture).toMatchObject({ width: 1920 })
  const first = await picture()
  await chooseWallpaper(4000)
  await expect.poll(async () => (await picture())?.source).not.toBe(first!.source)
  await page.reload()
  await page.getByRole('button', { name: boris.name }).click()
  await expect.poll(picture).toMatchObject({ width: 1920 })
  await menuItem('Убрать фон')
  await expect.poll(picture).toBeUndefined()
})
