import { hasNoUsableKeys } from '@/crypto/manager/bundles'
import { isDeviceListRefused, knownDeviceIds } from '@/crypto/manager/deviceLists'
import { cannotRead } from '@/crypto/manager/recipients'
import { isTrustedDevice, refusedAt } from '@/crypto/trust/deviceTrust'

/** Why somebody doesn't read what is written in a group, or not on all of his devices, though he is allowed to. */
export type ReadingGap = 'newDevice' | 'noKeys' | 'hiddenKeys' | 'refused'

/** None also while his keys were never asked for, or his server is silent: nothing is wrong with them then. */
export function readingGapOf(jid: string): ReadingGap | undefined {
  const devices = knownDeviceIds(jid)
  const isRefused = (id: number) => refusedAt(jid, id) !== undefined
  const waitsForWord = (id: number) => !isRefused(id) && !hasNoUsableKeys(jid, id) && !isTrustedDevice(jid, id)
  if (devices.some(waitsForWord)) return 'newDevice'
  if (!cannotRead(jid)) return undefined
  if (devices.some(isRefused)) return 'refused'
  return isDeviceListRefused(jid) ? 'hiddenKeys' : 'noKeys'
}
