import type { Page } from '@playwright/test'
import {
  enterRoom,
  expect,
  expectAllHear,
  fallSilent,
  gather,
  links,
  type Member,
  newCabin,
  speakUp,
  test,
} from './support/voiceRoom'
import { vouchForContact, vouchForOwnDevices } from './support/trust'
import { signInWithKeys } from './support/signIn'

test.use({ voiceOwner: true })

test('who may not talk with whom, on which device, and what ends a voice', async ({ people, space }) => {
  test.setTimeout(600_000) // four pages sign in
  const room = newCabin()
  const [anna, boris, vera, ...crowd] = await people(
    'anna',
    'boris',
    'vera',
    ...Array.from('0123456789', (n) => `n${n}`),
  )
  const ids: string[] = []
  const noteId = (page: Page) =>
    page.on('console', (line) => ids.push(...(/OMEMO_READY.*?"deviceId":(\d+)/.exec(line.text())?.slice(1) ?? [])))
  let blocked = false
  const members = await gather([anna, boris, vera], room, async (page, at) => {
    if (at === 0) noteId(page)
    if (at !== 1) return
    await page.routeWebSocket(/xmpp-websocket/, (socket) => void (blocked ? socket.close() : socket.connectToServer()))
    await page.reload()
  })
  const [phone, friend, stranger] = members as [Member, Member, Member]
  const desk: Member = { page: await anna.opens(), person: anna, nick: anna.name }
  noteId(desk.page)
  await signInWithKeys(desk.page, anna)
  for (const { page } of [friend, stranger]) await page.getByRole('button', { name: anna.name }).first().click()
  await phone.page.getByRole('button', { name: boris.name }).first().click()
  await Promise.all([
    ...[friend, stranger].map(({ page }) => vouchForContact(page, ids)),
    vouchForOwnDevices(phone.page, ids.slice(1)),
  ])

  const allow = (allowed: readonly string[]) =>
    phone.page.evaluate(([me, where, list]) => window.roomRecipients.save(me, where, list), [
      anna.jid,
      room,
      allowed,
    ] as const)
  await allow([boris.jid])
  await Promise.all(members.map((member) => speakUp(member, room)))
  await expect.poll(() => links(phone), { timeout: 40_000 }).toBe(`${boris.name} active, ${vera.name} failed`)
  await allow([boris.jid, vera.jid])
  await expectAllHear(members)

  await fallSilent(phone)
  await enterRoom(desk, room, [boris.jid, vera.jid])
  await speakUp(desk, room)
  await expectAllHear([desk, friend, stranger])

  await desk.page.evaluate((jid) => void window.calls.startOutgoing(jid, ['audio']), boris.jid)
  await expect.poll(() => friend.page.evaluate(() => window.calls.current?.state)).toBe('ringing')
  await friend.page.evaluate(() => window.calls.acceptIncoming())
  for (const { page } of [desk, friend])
    await expect.poll(() => page.evaluate(() => window.voice.snapshot())).toBeNull()
  await expect.poll(() => links(stranger)).toBe('')
  await desk.page.evaluate(() => window.calls.hangup())

  await Promise.all([speakUp(friend, room), speakUp(desk, room)])
  await expectAllHear([desk, friend, stranger])
  await space.control('cut', boris.jid)
  for (const held of [true, false])
    await expect.poll(() => friend.page.evaluate(() => window.voice.reconnecting)).toBe(held)
  await expectAllHear([desk, friend, stranger])
  blocked = true
  await space.control('cut', boris.jid)
  await expect(friend.page.getByText('Связь пропала на 15 секунд – вы вышли из голоса')).toBeVisible({
    timeout: 30_000,
  })

  await fallSilent(desk)
  const muji = '<muji xmlns="urn:xmpp:jingle:muji:0"/>'
  for (const person of crowd) {
    const raw = await person.connects()
    const join = `<x xmlns="http://jabber.org/protocol/muc"/>${muji}`
    raw.send(`<presence xmlns="jabber:client" to="${room}/${person.name}">${join}</presence>`)
    await raw.receives(/code=['"]110/)
  }
  await expect(speakUp(desk, room)).rejects.toThrow('В звонке уже 10 участников')
  expect(await desk.page.evaluate(() => window.voice.snapshot())).toBeNull()
})
