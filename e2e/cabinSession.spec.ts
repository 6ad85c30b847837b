import { cabinOf, expectCabin, gatherInCabin, openCabin } from './support/cabin'
import { expect, expectAllHear, heardBy, type Member, test } from './support/voiceRoom'

test('a cabin opens with its voice, comes back with the line, and leaves nothing behind', async ({ people, space }) => {
  test.setTimeout(240_000)
  const { room, members } = await gatherInCabin(await people('anna', 'boris'))
  const [anna, boris] = members as [Member, Member]
  await openCabin(anna, room)
  await expectCabin(anna, {
    room,
    roomName: 'Гостиная',
    voice: 'on',
    micOn: true,
    members: [{ nick: anna.nick }] as never,
  })
  await openCabin(boris, room)
  await expectAllHear(members)

  await boris.page.evaluate(() => window.cabinSession.setDeafened(true))
  await expectCabin(boris, { deafened: true, micOn: false })
  await boris.page.evaluate(() => window.cabinSession.setMicOn(true))
  await expectCabin(boris, { deafened: false, micOn: true })
  await expect.poll(() => heardBy(anna)).toEqual([boris.nick])

  // Out and in again in one breath.
  await boris.page.evaluate(() => {
    void window.cabinSession.leaveVoice()
    return window.cabinSession.joinVoice()
  })
  await expectCabin(boris, { voice: 'on' })
  await expectAllHear(members)

  // Without a microphone he listens, until he may use it.
  await boris.page.evaluate(async () => {
    await window.cabinSession.leaveVoice()
    const { mediaDevices } = navigator
    const open = mediaDevices.getUserMedia.bind(mediaDevices)
    mediaDevices.getUserMedia = () => Promise.reject(new DOMException('', 'NotAllowedError'))
    await window.cabinSession.joinVoice()
    mediaDevices.getUserMedia = open
  })
  const notice = 'Без микрофона: вы слушаете. Разрешить – в настройках'
  await expectCabin(boris, { voice: 'on', micOn: false, notice })
  await boris.page.evaluate(() => window.cabinSession.setMicOn(true))
  await expectCabin(boris, { micOn: true, notice: null })
  await expectAllHear(members)

  const returned = boris.page.waitForEvent('console', (line) => line.text().includes('ROOM_CALL_RESUME'))
  await space.control('cut', boris.person.jid)
  await returned
  await expectCabin(boris, { voice: 'on', notice: null, members: [{ isMe: false }, { isMe: true }] as never })
  await expectAllHear(members)

  await anna.page.evaluate(() => window.cabinSession.close())
  expect(await cabinOf(anna)).toMatchObject({ room: null, voice: 'off', members: [] })
  expect(await anna.page.evaluate(() => window.voice.localMediaStream())).toBeNull()
  await expectCabin(boris, {
    voice: 'on',
    members: [{ nick: boris.nick }, { nick: anna.nick, inVoice: false }] as never,
  })
})
