import fc from 'fast-check'
import { beforeEach, expect, test, vi } from 'vitest'
import { forgetRoom, loadRoomCatalog, rememberRoom, roomPin } from '@/cabins/catalog/roomCatalog'
import { type RoomCatalog, sealRoomCatalog, unsealRoomCatalog } from '@/cabins/catalog/sealedCatalog'
import { testSecrets } from '@/cabins/testing/secrets'
import { sealSecret } from '@/core/account/secretSeal'
import { toBase64 } from '@/core/bytes'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { tries } from '@/core/testing/tries'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { disconnectXmpp } from '@/xmpp/session/closeSession'
import { connectXmpp } from '@/xmpp/session/connect'
import { control, makePeople, serviceUrl } from '@/xmpp/testing/people'

const room = (name: string) => `music-${name}@groups.kavinta.test`
const names = async () => (await loadRoomCatalog()).rooms.map(({ name }) => name)

let account: string
beforeEach(async () => {
  testSecrets()
  useSettings.getState().patch({ xmppWsUrl: serviceUrl })
  const [anna] = await makePeople('anna')
  account = anna!.jid
  await connectXmpp({ user: anna!.name, password: anna!.password })
  return () => disconnectXmpp()
})

test('edits that meet keep each other, and the server reads no name', async () => {
  const sent = vi.spyOn(getXmpp()!, 'send')
  await rememberRoom(room('old'), 'Старая')
  await Promise.all([
    rememberRoom(room('a'), 'Соната', 'boris@kavinta.test/phone', '4729'),
    forgetRoom(room('old')),
    rememberRoom(room('b'), 'Вальс'),
  ])
  await rememberRoom(room('a'), undefined, 'vera@kavinta.test')
  expect((await loadRoomCatalog()).rooms).toEqual([
    { jid: room('b'), name: 'Вальс', members: [] },
    { jid: room('a'), name: 'Соната', members: ['boris@kavinta.test', 'vera@kavinta.test'], pin: '4729' },
  ])
  expect(await roomPin(room('a'))).toBe('4729')
  expect(sent.mock.calls.join()).not.toMatch(/Соната|4729/)
  const stored = Array.from({ length: localStorage.length }, (_, n) => localStorage.getItem(localStorage.key(n)!))
  expect(stored.join()).not.toMatch(/Соната|4729/)
})

/** The server takes no writes until the answer is called. */
function refuseWrites(): () => void {
  const caller = getXmpp()!.iqCaller
  const request = caller.request.bind(caller)
  const refusing = vi.spyOn(caller, 'request')
  refusing.mockImplementation((iq, ...rest) =>
    iq.attrs.type === 'set' ? Promise.reject(new Error('refused')) : request(iq, ...rest),
  )
  return () => refusing.mockRestore()
}

test('what the server missed is not replaced by its older copy', async () => {
  await rememberRoom(room('a'), 'Соната')
  const takeWrites = refuseWrites()
  await rememberRoom(room('b'), 'Вальс')
  takeWrites()
  expect(await names()).toEqual(['Соната', 'Вальс'])
  await rememberRoom(room('c'), 'Марш')
  localStorage.removeItem(`tremzor.room.catalogBlob.v2:${account}`)
  expect(await names()).toEqual(['Соната', 'Вальс', 'Марш'])
})

test('an edit outlives its line, but no name lands with another account', async () => {
  const silence = () => vi.spyOn(getXmpp()!.iqCaller, 'request').mockReturnValue(new Promise(() => {}))
  silence()
  const edit = rememberRoom(room('a'), 'Соната', undefined, '4729')
  await control('cut', account)
  await edit
  await vi.waitFor(() => expect(useSession.getState().conn).toBe('online'), 10_000)
  expect(await names()).toEqual(['Соната'])

  silence()
  const late = expect(rememberRoom(room('b'), 'Вальс')).rejects.toThrow('Сеанс сменился')
  const [boris] = await makePeople('boris')
  await connectXmpp({ user: boris!.name, password: boris!.password })
  await late
  expect(await names()).toEqual([])
})

test('a key that can not be read for a moment is not replaced', async () => {
  const keyItem = `tremzor.room.sealedCatalogKey:${account}`
  const sealed = (await sealSecret(toBase64(new Uint8Array(32))))!
  localStorage.setItem(keyItem, sealed)
  const open = vi.spyOn(indexedDB, 'open').mockImplementation(() => {
    throw new Error('busy')
  })
  await expect(rememberRoom(room('a'), 'Соната', undefined, '4729')).rejects.toThrow('сейчас не читается')
  expect(await names()).toEqual([])
  expect(await roomPin(room('a'))).toBe('4729')
  open.mockRestore()
  await rememberRoom(room('a'), 'Соната')
  expect(localStorage.getItem(keyItem)).toBe(sealed)
  expect(await names()).toEqual(['Соната'])
})

test('hostile catalogs open as far as they are sound, and only for their account', async () => {
  const entry = fc.record({ jid: fc.anything(), name: fc.anything(), members: fc.anything(), pin: fc.anything() })
  await fc.assert(
    fc.asyncProperty(fc.oneof(fc.array(fc.oneof(entry, fc.anything())), fc.anything()), async (rooms) => {
      const sealed = await sealRoomCatalog({ rooms } as unknown as RoomCatalog, account)
      for (const { jid, name, members, pin = '0000' } of (await unsealRoomCatalog(sealed, account)).rooms)
        expect([jid, name, ...members, pin].every((value) => typeof value === 'string')).toBe(true)
    }),
    tries(50),
  )
  const sealed = await sealRoomCatalog({ rooms: [] }, account)
  await expect(unsealRoomCatalog(sealed, 'boris@kavinta.test')).rejects.toThrow()
  await expect(unsealRoomCatalog(`AAAA${sealed.slice(4)}`, account)).rejects.toThrow()
})
