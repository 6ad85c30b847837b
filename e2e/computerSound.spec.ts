import { playSong, SONG_RATE } from '@/dancer/testing/songs'
import { addSong, cabinOf, expectCabin, gatherInCabin, openCabin } from './support/cabin'
import { expect, type Member, test } from './support/voiceRoom'
import { wavFile } from './support/wavFile'

const sound = playSong({ kind: 'house', bpm: 118, from: 0, seconds: 60 })
const song = { name: 'Дом.wav', buffer: wavFile(sound, SONG_RATE) }

/** The user's choice of a tab that plays the file; nobody can make it here. */
const playInTab = ({ page }: Member) =>
  page.evaluate(async (file) => {
    const bytes = Uint8Array.from(atob(file), (character) => character.charCodeAt(0))
    const context = new AudioContext()
    const output = context.createMediaStreamDestination()
    const buffer = await context.decodeAudioData(bytes.buffer)
    const source = new AudioBufferSourceNode(context, { buffer, loop: true })
    source.connect(output)
    source.start(0, 20)
    const canvas = document.createElement('canvas')
    canvas.getContext('2d')
    const [picture] = canvas.captureStream(1).getVideoTracks()
    picture!.getSettings = () => ({ displaySurface: 'browser' })
    const tab = new MediaStream([picture!, ...output.stream.getAudioTracks()])
    navigator.mediaDevices.getDisplayMedia = () => Promise.resolve(tab)
    Object.assign(window, { tab })
  }, song.buffer.toString('base64'))

const recognized = ({ page }: Member) => page.evaluate(() => window.getRecognitionStatus())

test('the sound of a tab reaches the cabin, whose devices know the songs that they have played', async ({
  people,
  space,
}) => {
  test.setTimeout(400_000)
  const { room, members } = await gatherInCabin(await people('anna', 'boris'))
  const [anna, boris] = members as [Member, Member]
  for (const member of members) {
    await openCabin(member, room)
    await member.page.evaluate(() => window.cabinSession.joinVoice())
  }
  await expectCabin(anna, { voice: 'on' })
  await expectCabin(boris, { voice: 'on' })
  await expect.poll(async () => (await cabinOf(boris)).members.filter(({ inVoice }) => inVoice).length).toBe(2)

  await addSong(anna, song)
  await expect.poll(() => recognized(boris), { timeout: 60_000 }).toMatchObject({ source: 'queue', title: 'Дом' })
  await expect
    .poll(
      () =>
        boris.page.evaluate(
          () =>
            new Promise<number>((resolve) => {
              const open = indexedDB.open('tremzor-tresic-recognition')
              open.onsuccess = () => {
                const count = open.result.transaction('tracks').objectStore('tracks').count()
                count.onsuccess = () => resolve(count.result)
                open.result.close()
              }
            }),
        ),
      { timeout: 60_000 },
    )
    .toBe(1)
  await anna.page.evaluate(() => window.music.controls.pause())

  await playInTab(anna)
  const share = (member: Member) =>
    member.page.evaluate(
      (where) =>
        window.music
          .startTabSoundCapture({ room: where, onNotice: () => {}, mayHost: () => window.music.snapshot().isDj })
          .then(() => 'sent', String),
      room,
    )
  expect(await share(boris)).toContain('Попросите управление TREsic')
  expect(await share(anna)).toBe('sent')
  const loudness = () =>
    boris.page.evaluate(async () => {
      const sound = window.robotStream.danceStream()
      return sound ? window.loudest(sound) : 0
    })
  await expect.poll(loudness, { timeout: 60_000 }).toBeGreaterThan(0.05)
  await expect
    .poll(() => recognized(boris), { timeout: 60_000 })
    .toMatchObject({ status: 'matched', source: 'capture', title: 'Дом' })

  // Whoever plays it, or hears it, loses his connection for a moment.
  for (const away of [anna, boris]) {
    await space.control('cut', away.person.jid)
    for (const held of [true, false])
      await expect.poll(() => away.page.evaluate(() => window.voice.reconnecting)).toBe(held)
    await expect.poll(() => anna.page.evaluate(() => window.robotStream.danceStream() !== null)).toBe(true)
    await expect.poll(loudness, { timeout: 30_000 }).toBeGreaterThan(0.05)
  }

  await anna.page.evaluate(() => window.cabinSession.leaveVoice())
  await expect.poll(loudness).toBe(0)
  const ended = () =>
    anna.page.evaluate(() => (window as { tab?: MediaStream }).tab!.getTracks().map((t) => t.readyState))
  await expect.poll(ended).toEqual(['ended', 'ended'])
})
