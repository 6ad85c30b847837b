import { cabinOf, expectCabin, gatherInCabin, makeCabin, openCabin, showCabin } from './support/cabin'
import { says } from './support/cabinScreens'
import { keysReady } from './support/signIn'
import { expect, type Member, test } from './support/voiceRoom'

/** Everybody has the songs, so that the journey is about who hosts them, and when they begin. */
const bringSongs = ({ page }: Member) =>
  page.evaluate(() => {
    for (const id of ['song0', 'song1'])
      window.rememberDecodedTrack(id, new AudioBuffer({ length: 8000 * 600, sampleRate: 8000 }), {}, 1)
  })

const add = ({ page, nick }: Member, id: string) =>
  page.evaluate(
    ([song, by]) =>
      window.music.controls.addTrack({
        id: song,
        url: `https://a.test/${song}`,
        title: song,
        artist: '',
        durationMs: 600_000,
        by,
      }),
    [id, nick] as const,
  )

/** Which song a page plays, and when its beginning sounded, in ms of the machine's clock. */
const plays = ({ page }: Member) =>
  page.evaluate(() => {
    const target = window.musicPlayer.currentTarget
    return target && { id: target.track.id, start: target.startAtLocalMs - performance.timeOrigin + window.bornAt }
  })

/**
 * By how many ms the song moves when its listener becomes the host. On a busy machine he may still be coming in step with
 * the host before: that is none of it.
 */
const jumpAtTakeover = ({ page }: Member) =>
  page.evaluate(async () => {
    const start = () => window.musicPlayer.currentTarget?.startAtLocalMs ?? Infinity
    let before = start()
    for (; !window.cabinSession.snapshot().isDj; await new Promise((look) => setTimeout(look, 5))) before = start()
    return start() - before
  })

declare global {
  interface Window {
    /** The true `timeOrigin`. */
    bornAt: number
  }
}

/** All name the same host, have both songs and play the same one in step. The answer: who hosts. */
async function expectOneMusic(members: readonly Member[]): Promise<Member> {
  const tell = async () => {
    const views = await Promise.all(members.map(cabinOf))
    const songs = await Promise.all(members.map(plays))
    const starts = songs.map((song) => song?.start ?? Infinity)
    return {
      hosts: views.filter(({ isDj }) => isDj).length,
      named: new Set(views.map(({ state }) => state?.dj)).size,
      queues: [...new Set(views.map(({ state }) => state?.queue.length))],
      songs: new Set(songs.map((song) => song?.id)).size,
      inStep: Math.max(...starts) - Math.min(...starts) < 100,
    }
  }
  await expect.poll(tell, { timeout: 60_000 }).toEqual({ hosts: 1, named: 1, queues: [2], songs: 1, inStep: true })
  const { state } = await cabinOf(members[0]!)
  return members.find(({ nick }) => nick === state!.dj)!
}

test('the music outlives its hosts: one leaves, one reloads, one gives it away', async ({ people }) => {
  test.setTimeout(300_000)
  const { room, members } = await gatherInCabin(await people('anna', 'boris'), async (page, at) => {
    await page.addInitScript((ahead) => {
      window.bornAt = performance.timeOrigin
      Object.defineProperty(performance, 'timeOrigin', { value: performance.timeOrigin + ahead })
    }, at * 7000)
    await page.reload()
  })
  const come = async (member: Member) => {
    await bringSongs(member)
    await openCabin(member, room)
    await expectCabin(member, { voice: 'on' }, 60_000)
  }
  await Promise.all(members.map(come))

  // Both add a song in the same second.
  await Promise.all([add(members[0]!, 'song0'), add(members[1]!, 'song1')])
  const first = await expectOneMusic(members)
  const second = members.find((member) => member !== first)!

  // He leaves: the other one hears no jump, and hosts.
  const [before, jump] = [await plays(second), jumpAtTakeover(second)]
  await first.page.evaluate(() => window.cabinSession.close())
  await expectCabin(second, { isDj: true }, 5000)
  expect((await plays(second))!.id).toBe(before!.id)
  expect(Math.abs(await jump)).toBeLessThan(50)
  await come(first)
  expect(await expectOneMusic(members)).toBe(second)

  // The next host reloads.
  await Promise.all([keysReady(second.page), second.page.reload()])
  await come(second)
  expect(await expectOneMusic(members)).toBe(first)

  const ask = async () => {
    await second.page.evaluate(() => window.music.controls.requestHandover())
    await expectCabin(second, { handoverFeedback: 'Ведущий получил запрос.', handoverPending: true })
    await expectCabin(first, { handoverRequests: [second.nick] })
  }
  const answer = (accept: boolean) =>
    first.page.evaluate(([nick, yes]) => window.music.controls.respondToHandover(nick, yes), [
      second.nick,
      accept,
    ] as const)
  await ask()
  await answer(false)
  await expectCabin(second, { handoverFeedback: 'Ведущий отклонил запрос.', handoverPending: false })
  await ask()
  await answer(true)
  expect(await expectOneMusic(members)).toBe(second)

  await first.page.evaluate(() => window.music.controls.pause())
  for (const member of members) await expect.poll(() => plays(member)).toBeNull()
})

test('the music outlives a host in a tunnel, and one whose page dies', async ({ people, space }) => {
  test.setTimeout(400_000)
  const { room, members } = await gatherInCabin(await people('anna', 'boris'), (page) =>
    page.addInitScript(() => void (window.bornAt = performance.timeOrigin)).then(() => void page.reload()),
  )
  for (const member of members) {
    await bringSongs(member)
    await openCabin(member, room)
    await expectCabin(member, { voice: 'on' }, 60_000)
  }
  await add(members[0]!, 'song0')
  await add(members[0]!, 'song1')
  const first = await expectOneMusic(members)
  const second = members.find((member) => member !== first)!

  await first.page.context().setOffline(true)
  await space.control('cut', first.person.jid)
  await expectCabin(second, { isDj: true }, 100_000)
  await first.page.waitForTimeout(15_000) // longer than the server waits for him
  await first.page.context().setOffline(false)
  await expect.poll(() => cabinOf(first).then(({ state }) => state?.dj), { timeout: 60_000 }).toBe(second.nick)
  // A voice that was lost for so long has ended.
  await first.page.evaluate(() => window.cabinSession.joinVoice())
  expect(await expectOneMusic(members)).toBe(second)
  await second.page.evaluate(() => window.music.controls.pause())
  for (const member of members) await expect.poll(() => plays(member)).toBeNull()
  await second.page.evaluate(() => window.music.controls.resume())
  await expect.poll(() => plays(first)).not.toBeNull()

  await second.page.close()
  await space.control('kick', second.person.jid)
  const { id } = (await plays(first))!
  await expectCabin(first, { isDj: true }, 100_000)
  expect((await plays(first))!.id).toBe(id)
})

test('somebody brings his music to another cabin while he talks here, also over a new line, and comes back', async ({
  people,
  space,
}) => {
  test.setTimeout(400_000)
  const { room, members } = await gatherInCabin(await people('anna', 'boris', 'gleb'))
  const [anna, boris, gleb] = members as [Member, Member, Member]
  const kitchen = await makeCabin([anna, gleb], 'Кухня')
  const { page } = anna
  for (const [member, where] of [
    [anna, room],
    [boris, room],
    [gleb, kitchen],
  ] as const) {
    await bringSongs(member)
    await openCabin(member, where)
    await expectCabin(member, { voice: 'on' }, 60_000)
  }
  const expectSong = (member: Member, id?: string) =>
    expect.poll(async () => (await plays(member))?.id, { message: `song of ${member.nick}`, timeout: 30_000 }).toBe(id)
  await add(anna, 'song0')
  await expectSong(boris, 'song0')

  await showCabin(anna)
  await page.getByRole('button', { name: 'К списку, разговор идёт' }).click()
  await page.getByRole('button', { name: 'TREsic', exact: true }).click()
  const panel = (title: string) => page.getByRole('dialog', { name: title, exact: true })
  await panel('Где играть TREsic?').getByRole('button', { name: 'Кухня' }).click()
  await says(page, 'Включить TREsic в «Кухня»? Голос останется здесь.')
  await page.getByRole('button', { name: 'Включить', exact: true }).click()
  await expect(panel('TREsic · Кухня')).toBeVisible({ timeout: 60_000 })
  await add(anna, 'song1')
  await expectSong(gleb, 'song1')
  await expectCabin(anna, { isDj: true, musicRoom: kitchen, voice: 'on' })
  await expectCabin(boris, { isDj: true })
  await expectSong(boris, 'song0')

  const returned = page.waitForEvent('console', (line) => line.text().includes('ROOM_CALL_RESUME'))
  await space.control('cut', anna.person.jid)
  await returned
  // Perhaps before that other room knows her again: it is told as soon as it does.
  await page.evaluate(() => window.music.controls.pause().catch(() => {}))
  await expectSong(gleb)
  await expectCabin(gleb, { state: { dj: anna.nick } as never })

  await panel('TREsic · Кухня').getByRole('button', { name: 'Каюты', exact: true }).click()
  await panel('Где играть TREsic?').getByRole('button', { name: 'Гостиная' }).click()
  await expect(panel('TREsic · Гостиная')).toBeVisible({ timeout: 60_000 })
  await expectSong(anna, 'song0')
  await expectCabin(anna, { isDj: false, musicRoom: null, state: { dj: boris.nick } as never })
  await expectCabin(gleb, { isDj: true })
  // There he stays the host, and whoever is refused there keeps what she hosts here, also over a slow connection.
  await boris.page.evaluate((nick) => window.music.controls.handOver(nick), anna.nick)
  await expectCabin(anna, { isDj: true })
  await page.evaluate(() => {
    const send = Reflect.get(WebSocket.prototype, 'send') as (frame: unknown) => void
    WebSocket.prototype.send = function (frame) {
      setTimeout(() => send.call(this, frame), 2000)
    }
  })
  const host = () => page.evaluate((jid) => window.music.hostCabin(jid).then(() => '', String), kitchen)
  await expect.poll(host, { timeout: 30_000 }).toContain('TREsic сейчас ведёт другой – попросите передать')
  await expectCabin(anna, { isDj: true, musicRoom: null })
  await expectSong(boris, 'song0')
})
