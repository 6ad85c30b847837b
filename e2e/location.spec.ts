import type { BrowserContextOptions, Page } from '@playwright/test'
import { expect, test } from './support/journey'
import { serveMapTiles } from './support/mapTiles'
import { signInWithKeys } from './support/signIn'

const standing = (latitude: number, longitude: number): BrowserContextOptions => ({
  permissions: ['geolocation'],
  geolocation: { latitude, longitude },
})

/** The stanzas with encrypted positions and the like that the page sends from now on. */
function sentFromMap(page: Page): string[] {
  const sent: string[] = []
  page.on('websocket', (socket) =>
    socket.on('framesent', ({ payload }) => {
      if (/<control[^>]*kind="geo"/.test(String(payload))) sent.push(String(payload))
    }),
  )
  return sent
}

test('two people meet on a map: one asks, the other agrees, and each sees where the other is', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(standing(55.751, 37.618)), boris.opens(standing(55.756, 37.63))])
  const sent = sentFromMap(here)
  const tiles = await serveMapTiles(here)
  await Promise.all([signInWithKeys(here, anna), signInWithKeys(there, boris)])

  await here.getByRole('button', { name: boris.name }).click()
  await here.getByRole('button', { name: 'Ещё' }).click()
  await here.getByRole('menuitem', { name: 'Связь GPS' }).click()
  await expect(there.getByText(`${anna.name} предлагает связь GPS. Видеть друг друга на карте?`)).toBeVisible()
  await there.getByRole('button', { name: 'Да' }).click()
  await there.getByRole('button', { name: 'Включить мой GPS' }).click()
  await expect(here.locator('.map').getByTitle(boris.name)).toContainText('сейчас · ±0 м')
  await here.getByRole('button', { name: 'Включить мой GPS' }).click()
  await expect(here.getByText('934 м · пешком 11 мин · на машине 1 мин')).toBeVisible()
  await expect(there.locator('.map').getByTitle(anna.name)).toBeVisible()

  await here.getByRole('button', { name: 'Точка встречи' }).click()
  const gps = here.getByRole('button', { name: 'Выключить мой GPS' })
  await expect(gps).toBeEnabled() // while it is busy it is wider
  const place = await gps.boundingBox()
  await here.locator('.map').click({ position: { x: 60, y: 200 } })
  await expect(here.getByText('Точка встречи поставлена')).toBeVisible()
  expect(await gps.boundingBox()).toEqual(place)
  await expect(there.locator('.map').getByText('сюда')).toBeVisible()
  await here.getByRole('button', { name: 'Я на месте' }).click()
  await expect(there.locator('.map').getByTitle(anna.name)).toContainText('на месте')

  expect(tiles).toEqual([])
  await here.getByRole('button', { name: 'Показать подложку' }).click()
  await expect.poll(() => tiles).toContain('/15/19808/10243.png')

  await here.getByRole('button', { name: 'Закрыть', exact: true }).click()
  await here.getByRole('button', { name: 'Ваше место видно' }).click() // who forgot where he switched it on
  await expect(here.getByRole('listitem').filter({ hasText: 'Вы' })).toContainText(`Видно в чате «${boris.name}»`)
  await here.getByRole('button', { name: 'Скрыть моё место' }).click()
  await expect(there.getByRole('dialog').getByRole('button', { name: anna.name })).toContainText('выкл')

  await there.reload()
  await there.getByRole('button', { name: 'Включить снова' }).click()
  await expect(there.getByRole('button', { name: 'Выключить мой GPS' })).toBeVisible()

  expect(sent.length).toBeGreaterThan(4)
  for (const stanza of sent) {
    expect(stanza).toContain('<no-store xmlns="urn:xmpp:hints"/>')
    expect(stanza).not.toContain('urn:tremzor:geo')
  }
})

test('contacts who show their place see each other on the people map; a stranger learns nothing', async ({
  people,
}) => {
  const [anna, boris] = await people('anna', 'boris')
  const [stranger] = await people('stranger')
  const [here, there, elsewhere] = await Promise.all([
    anna.opens(standing(55.75, 37.62)),
    boris.opens(standing(55.84, 37.62)),
    stranger.opens(),
  ])
  const sent = sentFromMap(here)
  await Promise.all([signInWithKeys(here, anna), signInWithKeys(there, boris), signInWithKeys(elsewhere, stranger)])
  const raw = await stranger.connects()
  raw.send(`<message xmlns="jabber:client" type="chat" to="${anna.jid}"><body>Где вы?</body></message>`)
  await expect(here.getByRole('button', { name: stranger.name })).toBeVisible()

  for (const page of [here, there]) {
    await page.getByRole('button', { name: 'Меню: новый разговор' }).click()
    await page.getByRole('menuitem', { name: 'Карта' }).click()
    await page.getByRole('button', { name: 'Показывать моё место своим' }).click()
    await page.getByRole('checkbox', { name: page === here ? boris.name : anna.name, checked: false }).check()
    await page.getByRole('button', { name: 'Показывать этим людям' }).click()
  }
  await here.getByRole('button', { name: 'путь' }).click()
  await expect(here.getByText(`до ${boris.name}: 10 км по прямой · пешком 2 ч 0 мин · на машине 15 мин`)).toBeVisible()
  await there.getByRole('button', { name: 'Скрыть моё место' }).click()
  await expect(here.getByText('Место скрыто')).toBeVisible()
  await expect(here.locator('.map').getByRole('button')).toHaveCount(1)
  expect(sent.filter((stanza) => stanza.includes(boris.jid))).not.toEqual([])
  expect(sent.filter((stanza) => stanza.includes(stranger.jid))).toEqual([])
})

test('a device asks once whom it may show the place, and hiding on another one hides it there too', async ({
  people,
}) => {
  test.slow() // three browsers, and a place is told every 15 seconds
  const [anna, boris, clara] = await people('anna', 'boris', 'clara')
  const [phone, desk, there] = await Promise.all([anna.opens(standing(55.75, 37.62)), anna.opens(), boris.opens()])
  const sent = sentFromMap(phone)
  await signInWithKeys(there, boris)
  await signInWithKeys(phone, anna)
  await signInWithKeys(desk, anna)
  const openMap = async (page: Page) => {
    await page.getByRole('button', { name: 'Меню: новый разговор' }).click()
    await page.getByRole('menuitem', { name: 'Карта' }).click()
    return page.getByRole('dialog', { name: 'Карта' })
  }
  const maps = { phone: await openMap(phone), desk: await openMap(desk), there: await openMap(there) }
  const row = maps.there.getByRole('listitem').filter({ hasText: anna.name })
  await maps.phone.getByRole('button', { name: 'Показывать моё место своим' }).click()
  await phone.getByRole('checkbox', { name: clara.name, checked: false }).check()
  await phone.getByRole('button', { name: 'Показывать этим людям' }).click()
  await expect(maps.phone.getByRole('img', { name: 'GPS включён' })).toBeVisible()

  await phone.getByRole('dialog').getByRole('button', { name: 'Закрыть', exact: true }).click()
  await phone.getByRole('button', { name: 'Паспорт' }).click()
  await phone.getByRole('button', { name: 'Параметры' }).click()
  await phone.getByRole('button', { name: 'GPS' }).click()
  expect(sent).toEqual([])
  await phone.getByRole('checkbox', { name: boris.name, checked: false }).check()
  await expect(row).toContainText('сейчас')
  await phone.getByRole('button', { name: 'Открыть карту' }).click()

  await expect(maps.desk).toContainText('Ваше место показывает другое ваше устройство: браузер', { timeout: 45_000 })
  await maps.desk.getByRole('button', { name: 'Скрыть моё место' }).click()
  // While neither is confirmed, the phone learns it from the account, where it looks every 15 seconds.
  await expect(row).toContainText('Место скрыто', { timeout: 45_000 })
  for (const map of [maps.phone, maps.desk]) await expect(map).toContainText('Ваше место сейчас никому не видно')
  await maps.phone.getByRole('button', { name: 'Показывать моё место своим' }).click()
  await expect(row).toContainText('сейчас') // without another question
})
