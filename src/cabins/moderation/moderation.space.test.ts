import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { destroyCabinAsHead, unlockSpaceHead } from '@/cabins/head/headRequests'
import { forgetMasterPassword, isSpaceHeadUnlocked } from '@/cabins/head/masterPassword'
import { grantRoomAccess } from '@/cabins/invites/roomAccess'
import { isCabinModStanza } from '@/cabins/moderation/moderationDoor'
import { readModeration } from '@/cabins/moderation/moderationElement'
import {
  applyModerationState,
  beginModeration,
  cabinModerationState,
  isVoiceMutedByModerator,
  mayUseMicrophone,
} from '@/cabins/moderation/moderationState'
import {
  refreshCabinModeration,
  resetCabinModeration,
  setCabinVoiceMuted,
  watchCabinModeration,
} from '@/cabins/moderation/watchModeration'
import { createMusicRoom } from '@/cabins/rooms/createCabinRoom'
import { testSecrets } from '@/cabins/testing/secrets'
import { useSettings } from '@/core/settings/settingsStore'
import { xml } from '@/xmpp/client/createXmppClient'
import { messageTakers } from '@/xmpp/ports'
import { mucRoomExists } from '@/xmpp/rooms/lastingRooms'
import { disconnectXmpp } from '@/xmpp/session/closeSession'
import { connectXmpp } from '@/xmpp/session/connect'
import { connectPeer, makePeople, type Person, serviceUrl } from '@/xmpp/testing/people'

let stopTaking: () => void
beforeEach(() => {
  testSecrets()
  stopTaking = messageTakers.join(isCabinModStanza)
  useSettings.getState().patch({ xmppWsUrl: serviceUrl })
})
afterEach(async () => {
  resetCabinModeration()
  forgetMasterPassword()
  await disconnectXmpp()
  stopTaking()
})

test('the head silences a person for everybody, on each of his returns, and removes any cabin', async () => {
  const [anna, boris] = (await makePeople('anna', 'boris')) as [Person, Person]
  await connectXmpp({ user: anna.name, password: anna.password })
  const room = await createMusicRoom('Соната')
  await grantRoomAccess(room, boris.jid)
  await watchCabinModeration(room)
  expect(cabinModerationState()).toMatchObject({ status: 'ready', compatible: true, rows: [{ jid: anna.jid }] })
  expect([mayUseMicrophone(room, anna.name), mayUseMicrophone(room, 'boris')]).toEqual([true, false])

  const boriss = await connectPeer(boris)
  const enter = (mod?: string) =>
    boriss.client.send(
      xml(
        'presence',
        { to: `${room}/boris` },
        xml('x', { xmlns: 'http://jabber.org/protocol/muc' }),
        xml('muji', { xmlns: 'urn:xmpp:jingle:muji:0' }),
        xml('cabin', { xmlns: 'urn:tremzor:cabin:0', mod }),
      ),
    )
  await enter('1')
  await vi.waitFor(() => expect(mayUseMicrophone(room, 'boris')).toBe(true))
  const mute = (muted: boolean) => setCabinVoiceMuted(room, 'boris', boris.jid, muted)
  await expect(mute(true)).rejects.toThrow('Сначала подтвердите мастер-пароль в паспорте')
  await expect(unlockSpaceHead('wrong')).rejects.toThrow('Мастер-пароль не подошёл')
  expect(isSpaceHeadUnlocked()).toBe(false)
  await unlockSpaceHead(' master ')
  await mute(true)
  expect([mayUseMicrophone(room, 'boris'), isVoiceMutedByModerator(room, boris.jid)]).toEqual([false, true])
  await boriss.receives((stanza) => Boolean(stanza.is('message') && stanza.getChild('moderation')))

  await boriss.client.send(xml('presence', { to: `${room}/boris`, type: 'unavailable' }))
  await vi.waitFor(() => expect(cabinModerationState().rows).toHaveLength(1))
  await enter()
  await vi.waitFor(() => expect(cabinModerationState()).toMatchObject({ status: 'ready', compatible: false }))
  await refreshCabinModeration()
  expect(isVoiceMutedByModerator(room, boris.jid)).toBe(true)
  await expect(mute(true)).rejects.toThrow('Модерация у всех недоступна')
  await mute(false)
  expect(mayUseMicrophone(room, 'boris')).toBe(true)

  await destroyCabinAsHead(room)
  expect(await mucRoomExists(room)).toBe(false)
  await expect(destroyCabinAsHead(room)).rejects.toThrow('Такой каюты на сервере уже нет')
})

const room = 'music-1@groups.kavinta.test'
const me = 'anna@kavinta.test'
const row = (nick: string, change: object = {}) =>
  xml('user', { nick, jid: `${nick}@kavinta.test`, muted: '0', ...change })
const element = (change: object = {}, ...rows: ReturnType<typeof row>[]) =>
  xml(
    'moderation',
    { room, v: '1', generation: 'generation-1', revision: '7', compatible: '1', ...change },
    ...(rows.length ? rows : [row('anna')]),
  )

test.each([
  ['a sound one', element(), true],
  ['of another room', element({ room: 'music-2@groups.kavinta.test' }), false],
  ['a short generation', element({ generation: 'generation1' }), false],
  ['a revision past all numbers', element({ revision: '9007199254740992' }), false],
  ['no word of the programs', element({ compatible: undefined }), false],
  ['without me', element({}, row('boris')), false],
  ['a nick twice', element({}, row('anna'), row('anna', { jid: 'boris@kavinta.test' })), false],
  ['a person of another space', element({}, row('anna'), row('boris', { jid: 'boris@else.test' })), false],
  ['a maybe', element({}, row('anna', { muted: 'true' })), false],
  ['too many', element({}, row('anna'), ...Array.from({ length: 256 }, (_, n) => row(`p${n}`))), false],
])('hostile moderation is taken whole or not at all: %s', (_what, answer, isTaken) => {
  expect(readModeration(answer, room, me) !== null).toBe(isTaken)
})

test('a guest with an endless nick silences nobody but himself', () => {
  const rows = readModeration(
    element({}, row('anna'), row('b'.repeat(257), { jid: 'boris@kavinta.test' })),
    room,
    me,
  )?.rows
  expect(rows?.map(({ nick }) => nick)).toEqual(['anna'])
})

test('an older word never undoes a newer one, and only an answer brings a new generation', () => {
  beginModeration(me, room)
  const apply = (asked: boolean, generation: string, revision: number) => {
    const taken = applyModerationState(readModeration(element({ generation, revision }), room, me), me, asked)
    return [taken, cabinModerationState().generation, cabinModerationState().revision]
  }
  expect(apply(false, 'generation-1', 7)).toEqual([true, 'generation-1', 7])
  expect(apply(false, 'generation-1', 6)).toEqual([true, 'generation-1', 7])
  expect(apply(false, 'generation-2', 1)).toEqual([false, 'generation-1', 7])
  expect(apply(true, 'generation-2', 1)).toEqual([true, 'generation-2', 1])
  expect(apply(true, 'generation-1', 8)).toEqual([true, 'generation-2', 1])
})
