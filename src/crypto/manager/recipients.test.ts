import { expect, test } from 'vitest'
import { toBase64 } from '@/core/bytes'
import { useSettings } from '@/core/settings/settingsStore'
import { audienceOf, chooseRecipients, type EncryptOptions } from '@/crypto/manager/recipients'
import { pinDeviceIdentity, seedDeviceBaseline, setDeviceTrust, type TrustLevel } from '@/crypto/trust/deviceTrust'

const [anna, boris, room] = ['anna@a.test', 'boris@a.test', 'room@groups.a.test']
const key = (byte: number) => toBase64(Uint8Array.of(5, ...Array<number>(32).fill(byte)))

/** Boris has devices 11 and 12, Anna 1 (this one) and 2. */
function chosen(words: Record<number, TrustLevel>, options: EncryptOptions): number[] | string {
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
test.each<[string, Record<number, TrustLevel>, EncryptOptions, number[] | string]>([
  ['nobody was confirmed', {}, {}, [11, 12, 2, 1]],
  ['one was confirmed', { 11: 'verified' }, {}, [11, 2, 1]],
  ['one was confirmed, and nothing can be read', { 11: 'verified' }, { readers: 'all' }, [11, 12, 2, 1]],
  ['one was confirmed, in a group', { 11: 'verified' }, { members: [boris] }, [11, 12, 2, 1]],
  ['one was refused', { 11: 'untrusted' }, {}, [12, 2, 1]],
  ['an edit, and nobody was confirmed', {}, { readers: 'confirmed' }, nobody],
])('%s', (_case, words, options, ids) => expect(chosen(words, options)).toEqual(ids))
