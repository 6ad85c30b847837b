import { hasNoUsableKeys } from '@/crypto/manager/bundles'
import {
  isDeviceListAnswered,
  isDeviceListRefused,
  isDeviceListUnreadable,
  knownDeviceIds,
} from '@/crypto/manager/deviceLists'
import { omemo } from '@/crypto/manager/managerState'
import { cannotRead } from '@/crypto/manager/recipients'
import { isTrustedDevice, refusedAt } from '@/crypto/trust/deviceTrust'

/** Why somebody doesn't read what is written in a group, or not on all of his devices, though he is allowed to. */
export type ReadingGap = 'newDevice' | 'noKeys' | 'hiddenKeys' | 'silent' | 'refused' | 'refusedOne'

/** The user's word on a device is missing, or it may have been a mistake. */
export const isOnDevices = (gap?: ReadingGap) => gap === 'newDevice' || gap === 'refused' || gap === 'refusedOne'

/** Undefined also while his keys haven't been asked for. Messages wait for "silent" people, not for the others. */
export function readingGapOf(jid: string): ReadingGap | undefined {
  const devices = knownDeviceIds(jid).filter((id) => id !== omemo.deviceId || jid !== omemo.account)
  const isRefused = (id: number) => refusedAt(jid, id) !== undefined
  const waitsForWord = (id: number) => !isRefused(id) && !hasNoUsableKeys(jid, id) && !isTrustedDevice(jid, id)
  if (devices.some(waitsForWord)) return 'newDevice'
  if (isDeviceListUnreadable(jid) && !isDeviceListAnswered(jid)) return 'silent'
  const isAnyRefused = devices.some(isRefused)
  if (!cannotRead(jid)) return isAnyRefused ? 'refusedOne' : undefined
  if (isAnyRefused) return 'refused'
  return isDeviceListRefused(jid) ? 'hiddenKeys' : 'noKeys'
}
