import { isDeadDevice } from '@/crypto/manager/bundles'
import { knownDeviceIds } from '@/crypto/manager/deviceLists'
import { isTrustedDevice, refusedAt, resolveDeviceTrust } from '@/crypto/trust/deviceTrust'
import { hasConfirmedDevice } from '@/crypto/trust/trustMap'

/** Whether a device gets nothing from us until the user has compared its fingerprint. One that he refused never will. */
function waitsForUser(peer: string, id: number): boolean {
  if (isDeadDevice(peer, id) || refusedAt(peer, id) !== undefined) return false
  const { level } = resolveDeviceTrust(peer, id, { recordUnknown: false })
  return level !== 'verified' && (level !== 'blind' || hasConfirmedDevice(peer))
}

/** Whoever calls somebody with a new phone, or sends him a file directly, must learn why nothing comes there. */
export const hasUnconfirmedDevice = (peer: string): boolean => knownDeviceIds(peer).some((id) => waitsForUser(peer, id))

/** Those that can't open a file that is sent now: it leaves for the others, where a text would wait. */
export const closedDevicesOf = (peer: string): number[] =>
  knownDeviceIds(peer).filter((id) => waitsForUser(peer, id) && !isTrustedDevice(peer, id))
