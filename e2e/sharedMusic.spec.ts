import { addSong, cabinOf, expectCabin, gatherInCabin, openCabin } from './support/cabin'
import { expectTogether, giveSongEar, noiseSong } from './support/songEar'
import { expect, type Member, test } from './support/voiceRoom'

const uploadsOf = async (member: Member) => (await cabinOf(member)).uploads.map(({ phase, error }) => error ?? phase)

test('one adds a song, everybody hears it in step, and what is no song stays out', async ({ people, space }) => {
  test.setTimeout(400_000)
  const sent: string[] = []
  const { room, members } = await gatherInCabin(await people('anna', 'boris'), async (page, at) => {
    page.on('websocket', (socket) => socket.on('framesent', ({ payload }) => sent.push(String(payload))))
    await giveSongEar(page, at === 1 ? 7000 : 0)
    await page.reload()
  })
  const [anna, boris] = members as [Member, Member]
  await openCabin(anna, room)

  // Alone, and then with somebody who comes later.
  const song = noiseSong(240)
  await addSong(anna, song)
  expect(await uploadsOf(anna)).toEqual(['done'])
  await expectCabin(anna, { isDj: true, nowPlaying: { track: { artist: 'Шум', title: 'Песня 1' } } as never })
  await openCabin(boris, room)
  const pages = [anna.page, boris.page]
  await expectTogether(pages, song, 100, 90_000)

  await boris.page.evaluate(async () => {
    const rate = 8000
    const silence = new Uint8Array(44 + 31 * 60 * rate).fill(128)
    const header = new DataView(silence.buffer)
    const words = { 0: 0x52494646, 8: 0x57415645, 12: 0x666d7420, 36: 0x64617461 }
    for (const [at, word] of Object.entries(words)) header.setUint32(Number(at), word)
    const numbers = {
      4: silence.length - 8,
      16: 16,
      20: 0x10001,
      24: rate,
      28: rate,
      32: 0x80001,
      40: silence.length - 44,
    }
    for (const [at, number] of Object.entries(numbers)) header.setUint32(Number(at), number, true)
    await window.music.addFiles([new File(['Это текст'], 'song.mp3'), new File([silence], 'mix.wav')])
  })
  expect(await uploadsOf(boris)).toEqual([
    'Это не звуковой файл или формат не поддерживается (нужен mp3, m4a, wav, flac)',
    'Трек длиннее 30 минут',
  ])

  // The connection breaks while a song of a member is on its way.
  const next = noiseSong(60, 2)
  let breaks = 1
  await boris.page.route('https://share.kavinta.test/**', async (route) => {
    if (route.request().method() !== 'PUT' || breaks-- <= 0) return route.continue()
    await space.control('cut', boris.person.jid)
    await route.abort()
  })
  await addSong(boris, next)
  expect(await uploadsOf(boris)).toContain('done')
  await expect
    .poll(async () => (await cabinOf(anna)).state?.queue.map(({ title }) => title))
    .toEqual(['Песня 1', 'Песня 2'])
  const slots = sent.flatMap((text) => /filename="([^"]*)"/.exec(text)?.[1] ?? [])
  expect(slots.filter((name) => !/^[0-9a-f-]{36}\.bin$/.test(name))).toEqual([])
  expect(slots).toHaveLength(3) // one for each song, and one for the second try
  expect(sent.join()).not.toMatch(/Песня|aesgcm/)

  await anna.page.evaluate(() => window.cabinSession.close())
  await expect.poll(() => anna.page.evaluate(() => window.hear())).toBeNull()
  await expectCabin(boris, { isDj: true, state: { queue: [{ title: 'Песня 1' }, { title: 'Песня 2' }] } as never })

  // Her sound engine sleeps by the time she comes back.
  await expect.poll(() => anna.page.evaluate(() => window.isSoundResting()), { timeout: 20_000 }).toBe(true)
  await openCabin(anna, room)
  await expectTogether(pages, song)
})

test('two who start the music in the same moment both have their songs in the queue', async ({ people }) => {
  test.setTimeout(200_000)
  const { room, members } = await gatherInCabin(await people('anna', 'boris'))
  for (const member of members) await openCabin(member, room)
  for (const member of members) await expectCabin(member, { voice: 'on' })
  await Promise.all(members.map((member, at) => addSong(member, noiseSong(10, at + 1))))
  for (const member of members) {
    expect(await uploadsOf(member)).toEqual(['done'])
    await expect.poll(async () => (await cabinOf(member)).state?.queue.length).toBe(2)
  }
})
