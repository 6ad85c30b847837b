import { expect, test, vi } from 'vitest'
import { toBase64 } from '@/core/bytes'
import { useSettings } from '@/core/settings/settingsStore'
import * as bundles from '@/crypto/manager/bundles'
import { rememberDeviceIds } from '@/crypto/manager/deviceLists'
import { audienceOf, chooseRecipients, demandReached, type SealOptions } from '@/crypto/manager/recipients'
import { pinDeviceIdentity, seedDeviceBaseline, setDeviceTrust, type TrustLevel } from '@/crypto/trust/deviceTrust'

const [anna, boris, room] = ['anna@a.test', 'boris@a.test', 'room@groups.a.test']
const key = (byte: number) => toBase64(Uint8Array.of(5, ...Array<number>(32).fill(byte)))

/** Boris has devices 11 and 12, Anna 1 (this one) and 2. */
function chosen(words: Record<number, TrustLevel>, options: SealOptions): number[] | string {
  useSettings.getState().patch({ omemoDeviceTrust: {}, omemoBlindTrust: true })
  seedDeviceBaseline(boris, [11, 12])
  for (const id of [11, 12]) pinDeviceIdentity(boris, id, key(id))
  for (const [id, level] of Object.entries(words)) setDeviceTrust(boris, Number(id), level)
  const lists = new Map([
    [anna, [1, 2]],
    [boris, [11, 12]],
  ])
  const to = options.members ? room : boris
  try {
    const { recipients } = chooseRecipients(audienceOf(anna, 1, to, options), lists)
    return recipients.map(({ deviceId }) => deviceId)
  } catch (error) {
    return (error as Error).message.slice(0, 36)
  }
}

const nobody = 'Нет доверенных устройств собеседника'
test.each<[string, Record<number, TrustLevel>, SealOptions, number[] | string]>([
  ['nobody was confirmed', {}, {}, [11, 12, 2, 1]],
  ['one was confirmed', { 11: 'verified' }, {}, [11, 2, 1]],
  ['one was confirmed, and nothing can be read', { 11: 'verified' }, { readers: 'all' }, [11, 12, 2, 1]],
  ['one was confirmed, in a group', { 11: 'verified' }, { members: [boris] }, [11, 12, 2, 1]],
  ['one was refused', { 11: 'untrusted' }, {}, [12, 2, 1]],
  ['own devices wouldn’t open it', {}, { passing: true }, [11, 12]],
  ['it passes through a group', {}, { passing: true, members: [boris] }, [11, 12, 2, 1]],
  ['an edit, and nobody was confirmed', {}, { readers: 'confirmed' }, nobody],
])('%s', (_case, words, options, ids) => expect(chosen(words, options)).toEqual(ids))

test('a group doesn’t wait for a member who has nothing but refused devices, new ones and such without keys', () => {
  const vera = 'vera@a.test'
  useSettings.getState().patch({ omemoDeviceTrust: {}, omemoBlindTrust: true })
  seedDeviceBaseline(boris, [11, 12])
  rememberDeviceIds(boris, [11, 12, 13])
  setDeviceTrust(boris, 11, 'untrusted')
  const reached = { jid: vera, deviceId: 21 }
  const demand = () =>
    demandReached(audienceOf(anna, 1, room, { members: [boris, vera] }), [reached], new Set([reached]), {
      person: 'Борис ещё ждёт',
      device: '',
    })
  expect(demand).toThrow('Борис ещё ждёт')
  vi.spyOn(bundles, 'hasNoUsableKeys').mockImplementation((_jid, id) => id === 12)
  expect(demand).not.toThrow()
  vi.restoreAllMocks()
})
