import { useRelaysOnly } from './support/callConditions'
import { keysReady } from './support/signIn'
import {
  enterRoom,
  expect,
  expectAllHear,
  fallSilent,
  gather,
  heardBy,
  links,
  type Member,
  newCabin,
  pictureWidth,
  speakUp,
  test,
} from './support/voiceRoom'

/** The connections by their ids: the same ones as long as nothing was agreed on anew. */
const sessions = ({ page }: Member) =>
  page.evaluate(() =>
    window.voice
      .debugDump()
      .match(/sid=\S+/g)
      ?.toSorted(),
  )

test('people come, go and are put out, lines and paths break, and whoever is there hears the others', async ({
  people,
  space,
}) => {
  test.setTimeout(600_000) // four pages sign in
  const room = newCabin()
  const someone = await people('anna', 'boris', 'vera', 'gleb')
  const members = await gather(
    someone,
    room,
    async (page, at) => {
      if (at === 1) await useRelaysOnly(page)
    },
    ({ name }) => `${name} 2`, // as the program calls whoever finds his nick taken
  )
  const [anna, boris, vera, gleb] = members as [Member, Member, Member, Member]
  const report: string[] = []
  for (const { page } of members) page.on('console', (line) => report.push(line.text()))
  const isReported = (text: string) => report.some((line) => line.includes(text))
  await Promise.all(members.map((member) => speakUp(member, room)))
  await expectAllHear(members)

  const before = await sessions(anna)
  await anna.page.evaluate(() => window.voice.setMicOn(false))
  await anna.page.evaluate(() => window.voice.setCamera(true))
  await expect.poll(() => pictureWidth(vera, anna)).toBeGreaterThan(300)
  const howItComes = (nick: string) => window.voice.peekMediaDiagnostics(window.cabinScreenState().videos[nick]!)
  expect(await vera.page.evaluate(howItComes, anna.nick)).toMatchObject({ microphone: true, videoReceived: {} })
  await expect.poll(async () => (await heardBy(vera)).toSorted()).toEqual([boris.nick, gleb.nick])
  expect(await vera.page.evaluate((nick) => window.cabinScreenState().people[nick], anna.nick)).toMatchObject({
    cam: true,
    mic: false,
  })
  await anna.page.evaluate(() => window.voice.setMicOn(true))
  await anna.page.evaluate(() => window.voice.setCamera(false))
  await expect.poll(() => pictureWidth(vera, anna)).toBeLessThan(17)
  expect(await sessions(anna)).toEqual(before)

  await boris.page.evaluate((where) => window.screens.start(where, { frameRate: 15 }), room)
  await expect.poll(() => vera.page.evaluate(() => window.cabinScreenState().sharers)).toEqual([boris.nick])
  for (const { page } of [vera, gleb]) await page.evaluate((nick) => window.screens.watch(nick), boris.nick)
  for (const viewer of [vera, gleb]) await expect.poll(() => pictureWidth(viewer, 'screen')).toBeGreaterThan(300)
  const viewers = [gleb.nick, vera.nick]
  await expect.poll(() => boris.page.evaluate(() => window.cabinScreenState().viewers)).toEqual(viewers)
  await expect
    .poll(() => anna.page.evaluate((nick) => window.cabinScreenState().people[nick]?.watchingScreen, vera.nick))
    .toBe(true)
  await boris.page.evaluate(() => window.screens.stopSharing())
  for (const { page } of [vera, gleb])
    await expect.poll(() => page.evaluate(() => window.cabinScreenState().stream)).toBeNull()

  await fallSilent(vera)
  await expect.poll(() => links(anna)).not.toContain(vera.nick)
  await speakUp(vera, room)
  await expectAllHear(members)

  await space.control('cut', anna.person.jid)
  await expect.poll(() => isReported('MARKER|ROOM_CALL_RESUME'), { timeout: 30_000 }).toBe(true)
  await expectAllHear(members)

  await space.relay!.stop()
  await expect.poll(() => links(anna), { timeout: 40_000 }).not.toContain(`${boris.nick} active`)
  expect(await links(anna)).toContain(`${gleb.nick} active`)
  await space.relay!.start()
  await expectAllHear(members)
  expect(isReported('перезапуск ICE')).toBe(true)

  await Promise.all([keysReady(gleb.page), gleb.page.reload()])
  const others = someone.map(({ jid }) => jid).filter((jid) => jid !== gleb.person.jid)
  await enterRoom(gleb, room, others)
  await speakUp(gleb, room)
  await expectAllHear(members)

  const owner = await someone[0].connects()
  const ban = `<item affiliation="outcast" jid="${gleb.person.jid}"/>`
  await owner.iq('set', `<query xmlns="http://jabber.org/protocol/muc#admin">${ban}</query>`, room)
  // Whoever only lost his connection is waited for, a whole minute.
  await expect.poll(() => links(anna), { timeout: 15_000 }).not.toContain(gleb.nick)
  await expect.poll(() => heardBy(gleb), { timeout: 15_000 }).toEqual([])
  await expectAllHear([anna, boris, vera])

  await fallSilent(boris)
  await expect.poll(() => links(anna)).toBe(`${vera.nick} active`)
  await boris.page.evaluate(([where, nick]) => window.eavesdrop(where, nick), [room, anna.nick] as const)
  await expect.poll(() => isReported('initiate from outside the call – declined')).toBe(true)
  expect(await links(anna)).toBe(`${vera.nick} active`)

  await vera.page.getByRole('button', { name: /паспорт/i }).click()
  await vera.page.getByRole('button', { name: 'Выйти' }).click()
  await vera.page.getByRole('dialog').getByRole('button', { name: 'Выйти' }).click()
  await expect.poll(() => links(anna)).toBe('')
})
