import { expect, test } from 'vitest'
import { useSettings } from '@/core/settings/settingsStore'
import { rememberDeviceIds } from '@/crypto/manager/deviceLists'
import { type ReadingGap, readingGapOf } from '@/crypto/manager/readingGap'
import { seedDeviceBaseline, setDeviceTrust } from '@/crypto/trust/deviceTrust'

test.each<[string, devices: number[] | undefined, refused: number[], ReadingGap | undefined]>([
  ['nobody asked for his keys', undefined, [], undefined],
  ['he has none', [], [], 'noKeys'],
  ['he has the devices that we met', [11], [], undefined],
  ['he has a new phone, and the lost one is listed', [11, 12], [], 'newDevice'],
  ['a thief has added one, which was refused', [11, 12], [12], 'refusedOne'],
  ['nothing but refused devices is left', [12], [12], 'refused'],
])('%s', (name, devices, refused, gap) => {
  const boris = `${name.replace(/\W/g, '')}@a.test`
  useSettings.getState().patch({ omemoDeviceTrust: {}, omemoBlindTrust: true })
  seedDeviceBaseline(boris, [11])
  if (devices) rememberDeviceIds(boris, devices)
  for (const id of refused) setDeviceTrust(boris, id, 'untrusted')
  expect(readingGapOf(boris)).toBe(gap)
})
