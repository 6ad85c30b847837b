import type { ConsoleMessage, Page } from '@playwright/test'
import { domain } from '../space/server'
import { patience } from './support/conditions'
import { damagedRecord, damagedStanza, damagedValue, fuzz } from './support/damage'
import { confirmDevices } from './support/devices'
import { expect, type Someone, test } from './support/journey'
import { react } from './support/reactions'
import { signIn } from './support/signIn'

test.describe.configure({ timeout: (60_000 + 30_000 * fuzz.times) * patience })

/** The smallest picture. */
const dot = Buffer.from('R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7', 'base64')

/** Collects what escaped its handler or brought the screen down. */
function watchCrashes(page: Page): string[] {
  const crashes: string[] = []
  page.on('pageerror', (error) => crashes.push(error.stack ?? error.message))
  page.on('console', (line) => {
    if (
      /routing failed|crashed|Cannot read prop|is not a function|is not iterable|RangeError|URIError/.test(line.text())
    )
      crashes.push(line.text())
  })
  return crashes
}

const field = (page: Page) => page.getByRole('textbox', { name: 'Сообщение', exact: true })
const openChat = (page: Page, name: string) => page.getByRole('button', { name }).first().click()

/** Until the program has read the archive. What keeps it from that is told. */
async function started(page: Page, load: () => Promise<unknown>, crashes: readonly string[]): Promise<void> {
  const isRead = (line: ConsoleMessage) => line.text().includes('MAM_CATCHUP_DONE')
  const done = page.waitForEvent('console', { predicate: isRead, timeout: 60_000 })
  await Promise.all([done, load()]).finally(() => expect(crashes).toEqual([]))
}

async function write(page: Page, text: string): Promise<void> {
  await field(page).fill(text)
  await field(page).press('Enter')
  await expect(field(page)).toHaveValue('')
}

/** Gives Anna something of every kind to keep: a group, texts both ways, a reaction, a picture, a draft. */
async function liveALittle(here: Page, anna: Someone, there: Page, boris: Someone): Promise<void> {
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  await here.getByRole('button', { name: 'Меню: новый разговор, группа, архив' }).click()
  await here.getByRole('menuitem', { name: 'Создать канал или чат' }).click()
  await here.getByPlaceholder('Название группы').fill(`Клуб ${anna.name}`)
  await here.getByRole('button', { name: 'Создать', exact: true }).click()
  await expect(here.getByRole('region', { name: `Клуб ${anna.name}` })).toBeVisible()
  await Promise.all([openChat(here, boris.name), openChat(there, anna.name)])
  for (const page of [here, there]) {
    await write(page, 'Привет')
    await confirmDevices(page)
  }
  await there.locator('input[type=file]').setInputFiles({ name: 'точка.gif', mimeType: 'image/gif', buffer: dot })
  await there.getByRole('button', { name: 'Отправить', exact: true }).click()
  await expect(here.locator('[data-msg-id] img[src^="blob:"]')).toBeVisible()
  await react(there.locator('.msg:not(.msg-own)', { hasText: 'Привет' }).first())
  await expect(here.getByText('🪐 1')).toBeVisible()
  await field(here).fill('Черновик')
}

test('a server that garbles its answers breaks nothing for longer than it does so', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  const random = fuzz.random()
  let garbling = false
  let garbled = 0
  await here.routeWebSocket(/xmpp-websocket/, (page) => {
    const server = page.connectToServer()
    server.onMessage((frame) => {
      const honest = String(frame)
      const hit = garbling && /^<(iq|message|presence)\b(?![^]*xmpp-bind)/.test(honest) && random.next() < 0.5
      const stanza = hit ? damagedStanza(honest, random) : honest
      if (stanza !== honest) garbled++
      page.send(stanza)
    })
  })
  await here.reload()
  await liveALittle(here, anna, there, boris)
  const crashes = watchCrashes(here)
  // Garbled answers can make a known device look new: a person closes the question about it.
  await here.addLocatorHandler(here.getByRole('dialog').first(), () => here.keyboard.press('Escape'), {
    noWaitAfter: true,
  })

  garbling = true
  for (let round = 0; round < 2 * fuzz.times; round++) {
    await started(here, () => here.reload(), crashes)
    await write(there, `Помехи ${round}`)
    // An entry that came from a garbled answer may go as the next one arrives. What crashed is told below.
    for (const row of (await here.locator('.chat-row').all()).slice(0, 4))
      await row.click({ timeout: 5_000 * patience }).catch(() => {})
    expect(crashes).toEqual([])
  }
  garbling = false
  await started(here, () => here.reload(), crashes)
  await openChat(here, boris.name)
  await write(there, 'Теперь слышно')
  await expect(here.locator('.msg-text', { hasText: 'Теперь слышно' })).toBeVisible()
  expect(crashes).toEqual([])
  console.log(`${garbled} garbled stanzas`)
})

test('with any of its records damaged, the program starts and a text gets through', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [{ page: here, shell }, there] = await Promise.all([anna.opensDesktop(), boris.opens()])
  await liveALittle(here, anna, there, boris)
  await shell.flush()
  const { chats } = await here.evaluate(
    (account) => (window as never as Shell).tremzorchat.historyGetAll(account),
    anna.jid,
  )
  const profile = await here.evaluate(() => (window as never as Shell).tremzorchat.profileLoad())
  const away = () => here.goto(`${shell.address}shell/bridge.js`) // the same origin, without the program
  await away()
  const records = await here.evaluate(() => Object.entries<string>(localStorage))
  const crashes = watchCrashes(here)
  const random = fuzz.random()
  const bare = await boris.connects()

  const rounds = 2 * fuzz.times
  for (let round = 0; round < rounds; round++) {
    await away()
    const damaged = records.map(([key, text]) => [key, damagedRecord(text, 0.15, random)] as const)
    await here.evaluate((all) => all.forEach(([key, text]) => localStorage.setItem(key, text)), damaged)
    shell.answers.set('historyGetAll', { ok: true, chats: damagedValue(chats, 0.05, random) })
    // With another server's address there would be nobody to hear from.
    const { xmppDomain, xmppWsUrl } = profile.settings
    const settings = { ...(damagedValue(profile.settings, 0.15, random) as object), xmppDomain, xmppWsUrl }
    shell.answers.set('profileLoad', { ...profile, settings })
    await started(here, () => here.goto(shell.address), crashes)
    const text = `Слышно ${round}`
    bare.send(
      `<message xmlns="jabber:client" type="chat" to="${anna.jid}" id="g${round}"><body>${text}</body></message>`,
    )
    await openChat(here, boris.name)
    await expect(here.locator('.msg-text', { hasText: text })).toBeVisible()
    expect(crashes).toEqual([])
  }
  console.log(`${rounds * (records.length + 2)} damaged records`)
})

test('whatever a contact encrypts, it is shown or refused, and his next text arrives', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await liveALittle(here, anna, there, boris)
  await write(here, 'Моё слово')
  const own = here.locator('[data-msg-id]', { hasText: 'Моё слово' })
  const ids = await here
    .locator('[data-msg-id]')
    .evaluateAll((rows) => rows.map((row) => row.getAttribute('data-msg-id')))
  const crashes = watchCrashes(here)
  const random = fuzz.random()
  const link = `aesgcm://share.${domain}/file_share/x/y.bin#${'ab'.repeat(44)}`
  const file = () => ({
    name: random.pick(['а.png', 'б.webm', 'в.ogg', 'sticker.webp', '../г']),
    mime: random.pick(['image/png', 'video/webm', 'audio/ogg', 'text/html']),
    kind: random.pick(['image', 'video', 'audio', 'file', 'sticker', 'videonote']),
  })
  const payloads: [string, () => object][] = [
    ['media', () => ({ body: link, ...file() })],
    ['media', () => ({ body: link.replace(/.(?=.)/g, (sign) => (random.next() < 0.02 ? '%' : sign)), ...file() })],
    ['message-action', () => ({ v: 1, kind: 'edit', targetId: random.pick(ids), body: 'Иначе' })],
    ['message-action', () => ({ v: 1, kind: 'retract', targetId: random.pick(ids) })],
    ['message-recovery', () => ({ type: 'request', messageId: random.pick(ids) })],
    ['message-recovery', () => ({ type: 'replacement', messageId: random.pick(ids), body: link, media: file() })],
    ['room-invite', () => ({ room: `x@groups.${domain}`, name: 'Каюта', issuedAt: Date.now() })],
  ]

  // What doesn't open makes Anna repair her keys, and a text of his that meets this moment is held up once.
  const held = there.getByRole('dialog')
  await there.addLocatorHandler(held, () => held.getByRole('button', { name: 'Готово' }).click())

  const count = 15 * fuzz.times
  for (let n = 0; n < count; n++) {
    const [kind, make] = random.pick(payloads)
    await write(there, `urn:tremzor:${kind}:1\n${JSON.stringify(damagedValue(make(), 0.2, random))}`)
  }
  await write(there, 'Теперь всерьёз')
  await expect(here.locator('.msg-text', { hasText: 'Теперь всерьёз' })).toBeAttached({ timeout: 60_000 })
  await expect(own).toHaveCount(1)
  expect(crashes).toEqual([])
  console.log(`${count} encrypted payloads`)
})

interface Shell {
  tremzorchat: {
    historyGetAll(account: string): Promise<{ chats: unknown }>
    profileLoad(): Promise<{ settings: Record<string, unknown> }>
  }
}
