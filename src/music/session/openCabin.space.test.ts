import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { roomScreenManager } from '@/cabinmedia/screen/roomScreenManager'
import { roomCallManager } from '@/cabinmedia/voice/roomCallManager'
import { setCabinScreenRoom, setScreenSharing } from '@/cabinmedia/state/cabinMediaState'
import { cabinModerationState, onCabinModerationChange } from '@/cabins/moderation/moderationState'
import { forgetCabin } from '@/cabins/list/forgetCabin'
import { leaveMusicRoomMuc, roomInfo } from '@/cabins/rooms/cabinRooms'
import { createMusicRoom } from '@/cabins/rooms/createCabinRoom'
import { testSecrets } from '@/cabins/testing/secrets'
import { useSettings } from '@/core/settings/settingsStore'
import { useSession } from '@/core/session/sessionStore'
import { hostCabin } from '@/music/host/hostElsewhere'
import { cabinStay } from '@/music/session/cabinSession'
import { closeCabin } from '@/music/session/closeCabin'
import { openCabin } from '@/music/session/openCabin'
import { sessionSnapshot } from '@/music/session/sessionSnapshot'
import { enterCabinVoice, retryVoice } from '@/music/voice/joinVoice'
import { KEYS_ELSEWHERE, keysPlace } from '@/xmpp/client/keysElsewhere'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { disconnectXmpp } from '@/xmpp/session/closeSession'
import { connectXmpp } from '@/xmpp/session/connect'
import { makePeople, serviceUrl } from '@/xmpp/testing/people'

beforeEach(() => {
  testSecrets()
  useSettings.getState().patch({ xmppWsUrl: serviceUrl })
})
afterEach(disconnectXmpp)

test.each([
  ['the user changes his mind', closeCabin, 'Вход в каюту отменён'],
  ['the account goes', disconnectXmpp, 'Аккаунт сменился – каюта не открыта'],
  ['it is removed', (room: string) => forgetCabin(room).catch(() => {}), 'Вход в каюту отменён'],
])('a cabin that is only half open leaves nothing behind: %s', async (_what, interrupt, text) => {
  const [anna] = await makePeople('anna')
  await connectXmpp({ user: anna!.name, password: anna!.password })
  const room = await createMusicRoom('Соната')
  const stop = onCabinModerationChange(() => {
    if (cabinModerationState().room !== room) return
    stop()
    void interrupt(room)
  })
  await expect(openCabin(room)).rejects.toThrow(text)
  expect([cabinStay(), cabinModerationState().status]).toEqual([null, 'unavailable'])
})

test('only cabins open as cabins, and only for somebody', async () => {
  await expect(openCabin('music-1@groups.test')).rejects.toThrow('Нет аккаунта')
  const [anna] = await makePeople('anna')
  await connectXmpp({ user: anna!.name, password: anna!.password })
  await expect(openCabin('friends@groups.test')).rejects.toThrow('Это не каюта')
  keysPlace().elsewhere = true
  await expect(openCabin('music-1@groups.test')).rejects.toThrow(KEYS_ELSEWHERE)
})

test('whoever shows his screen without voice tells its end when he leaves the cabin', async () => {
  const [anna] = await makePeople('anna')
  await connectXmpp({ user: anna!.name, password: anna!.password })
  setCabinScreenRoom(await createMusicRoom('Соната'))
  setScreenSharing(true)
  const send = vi.spyOn(getXmpp()!, 'send')
  await roomScreenManager.stopAll()
  expect(send.mock.calls.map(String)).toContainEqual(expect.stringMatching(/^<presence.*screen="0"/))
})

test.each([
  ['is', false],
  ['is on its way', true],
])('whoever goes to the cabin where his music %s gets in, and stays', async (_when, isOnItsWay) => {
  const [anna] = await makePeople('anna')
  await connectXmpp({ user: anna!.name, password: anna!.password })
  const [room, kitchen] = [await createMusicRoom('Гостиная'), await createMusicRoom('Кухня')]
  await leaveMusicRoomMuc(kitchen)
  await openCabin(room)
  const { iqCaller } = getXmpp()!
  const ask = iqCaller.request.bind(iqCaller)
  let answer = () => {}
  const asked = new Promise<void>((resolve) => {
    vi.spyOn(iqCaller, 'request').mockImplementation(async (iq, ...rest) => {
      if (isOnItsWay && iq.getChild('ping')) {
        resolve()
        await new Promise<void>((heard) => (answer = heard))
      }
      return ask(iq, ...rest)
    })
  })
  const move = hostCabin(kitchen).then(() => 'moved', String)
  await (isOnItsWay ? asked : move)
  await openCabin(kitchen)
  answer()
  expect(await move).toContain(isOnItsWay ? 'Каюта или аккаунт сменились' : 'moved')
  expect([cabinStay()?.room, roomInfo(kitchen).joined]).toEqual([kitchen, true])
})

test('whoever couldn’t get into the voice for a minute isn’t heard later, unless he presses again', async () => {
  const [anna] = await makePeople('anna')
  await connectXmpp({ user: anna!.name, password: anna!.password })
  const room = await createMusicRoom('Вечер')
  const join = vi.spyOn(roomCallManager, 'join').mockRejectedValue(new Error('В звонке уже 10 участников'))
  await openCabin(room)
  const stay = cabinStay()!
  await vi.waitFor(() => expect(sessionSnapshot()).toMatchObject({ voice: 'off', voiceWaits: true }))
  retryVoice(stay)
  await stay.entry?.done
  expect(join).toHaveBeenCalledTimes(2)
  useSession.getState().setMucJoined(room, false) // the line breaks on top of it
  retryVoice(stay)
  expect(sessionSnapshot().notice).toContain('затем подключим голос')

  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 3_600_000)
  retryVoice(stay)
  clock.mockRestore()
  expect(join).toHaveBeenCalledTimes(2)
  expect(sessionSnapshot()).toMatchObject({ voiceWaits: false, error: 'В звонке уже 10 участников', notice: null })
  useSession.getState().setMucJoined(room, true)
  await enterCabinVoice()
  expect(join).toHaveBeenCalledTimes(3)
  await closeCabin()
  join.mockRestore()
})
