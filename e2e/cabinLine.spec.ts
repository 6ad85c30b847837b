import { cabinOf, gatherInCabin, openCabin, showCabin } from './support/cabin'
import { expect, expectAllHear, type Member, pictureWidth, test } from './support/voiceRoom'

const media = ({ page }: Member) => page.evaluate(() => window.cabinScreenState())
const isCutOff = ({ page }: Member) => page.evaluate(() => window.voice.reconnecting)

test('a screen outlives a line that breaks, unless that ends the voice, and its end reaches whoever was away', async ({
  people,
  space,
}) => {
  test.setTimeout(400_000)
  let blocked = false
  const { room, members } = await gatherInCabin(await people('anna', 'boris', 'vera'), async (page, at) => {
    if (at !== 1) return
    await page.routeWebSocket(/xmpp-websocket/, (socket) => void (blocked ? socket.close() : socket.connectToServer()))
    await page.reload()
  })
  const [anna, boris, vera] = members as [Member, Member, Member]
  for (const member of members) await openCabin(member, room)
  await expectAllHear(members)

  const show = () => boris.page.evaluate((where) => window.screens.start(where, { frameRate: 15 }), room)
  const watch = async (viewer: Member) => {
    await expect.poll(async () => (await media(viewer)).sharers, { timeout: 60_000 }).toEqual([boris.nick])
    await viewer.page.evaluate((nick) => window.screens.watch(nick), boris.nick)
    await expect.poll(() => pictureWidth(viewer, 'screen')).toBeGreaterThan(300)
  }
  const isSeenWatching = async (viewer: Member) => (await media(anna)).people[viewer.nick]?.watchingScreen === true
  const cut = async (member: Member) => {
    await space.control('cut', member.person.jid)
    await expect.poll(() => isCutOff(member)).toBe(true)
  }

  for (const away of [vera, boris]) {
    await show()
    await watch(vera)
    await expect.poll(() => isSeenWatching(vera)).toBe(true)
    await cut(away)
    await expect.poll(() => pictureWidth(vera, 'screen')).toBeGreaterThan(300)
    await boris.page.evaluate(() => window.screens.stopSharing())
    await expect.poll(async () => (await media(vera)).stream).toBeNull()
    await expect.poll(() => isSeenWatching(vera)).toBe(false)
    await expectAllHear(members)
  }

  await show()
  await watch(vera)
  blocked = true
  await cut(boris)
  const notice = 'Связь пропала на 15 секунд – вы вышли из голоса, показ экрана остановлен'
  await expect(boris.page.getByText(notice)).toBeVisible({ timeout: 60_000 })
  expect(await media(boris)).toMatchObject({ room, sharing: false })
  blocked = false
  const isInVoice = async () => (await cabinOf(anna)).members.find(({ nick }) => nick === boris.nick)?.inVoice
  await expect.poll(isInVoice, { timeout: 90_000 }).toBe(false)
  for (const member of [anna, vera])
    await expect.poll(async () => media(member), { timeout: 60_000 }).toMatchObject({ sharers: [], stream: null })
})

declare global {
  interface Window {
    seen: Set<string>
  }
}

test('without a line one hears whom one heard, and nobody else, and all stay in sight', async ({ people, space }) => {
  test.setTimeout(200_000)
  const { room, members } = await gatherInCabin(await people('anna', 'boris', 'gleb'))
  const [anna, boris, gleb] = members as [Member, Member, Member]
  for (const member of members) await openCabin(member, room)
  await expectAllHear(members)
  await showCabin(boris)
  const nicks = [anna.nick, gleb.nick] as const
  await boris.page.evaluate(([, nick]) => window.cabinVoiceMixer.setUserPrefs(nick, { muted: true }), nicks)
  await boris.page.evaluate((others) => {
    window.seen = new Set()
    const isPlayed = (nick: string) => {
      const { present, muted, volume } = window.cabinVoiceMixer.peekPlaybackDiagnostics(nick)
      return present && !muted && volume > 0
    }
    setInterval(() => {
      const { length } = window.cabinSession.snapshot().members
      const isDoubted = document.body.textContent.includes('Проверяем ограничения микрофонов')
      window.seen.add(`${others.filter(isPlayed).join(', ')} of ${length}${isDoubted ? ', in doubt' : ''}`)
    }, 20)
  }, nicks)

  await space.control('cut', boris.person.jid)
  for (const held of [true, false])
    await expect.poll(() => boris.page.evaluate(() => window.voice.reconnecting)).toBe(held)
  await expectAllHear(members)
  expect(await boris.page.evaluate(() => [...window.seen])).toEqual([`${anna.nick} of 3`])
})
