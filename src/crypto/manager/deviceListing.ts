import { announce } from '@/core/appBus'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { inOneChange } from '@/core/observableStore'
import { workerGetFingerprint } from '@/crypto/keys/workerOperations'
import { fetchBundle } from '@/crypto/manager/bundles'
import {
  expectNewPins,
  fetchDeviceList,
  hydratePeerIdentityPins,
  isDeviceListUnreadable,
} from '@/crypto/manager/deviceLists'
import { omemo } from '@/crypto/manager/managerState'
import {
  confirmedDevices,
  type DeviceTrust,
  refusedAt,
  resolveDeviceTrust,
  setDeviceTrust,
  type TrustLevel,
} from '@/crypto/trust/deviceTrust'
import { fingerprintFromPubB64 } from '@/crypto/trust/fingerprint'
import { deviceRoster } from '@/crypto/trust/trustMap'

/** This device, as others see it. */
export interface OwnFingerprint {
  deviceId: number
  fingerprint: string
}

/** One device on a trust screen. */
export interface OwnDeviceRow {
  deviceId: number
  /** Grouped digits, or a note that the key isn't there. */
  fingerprint: string
  /** Its keys are published. */
  active: boolean
  /** It is on its owner's list now. */
  listed: boolean
  trust: DeviceTrust
  /** By the user. */
  refused: boolean
}

export async function getFingerprint(): Promise<OwnFingerprint | null> {
  if (!omemo.account) return null
  try {
    return await workerGetFingerprint(omemo.account)
  } catch (error) {
    log.warn('omemo', 'getFingerprint failed', error)
    return null
  }
}

async function deviceRow(jid: string, deviceId: number, withoutKey: string, listed = true): Promise<OwnDeviceRow> {
  const bundle = await fetchBundle(jid, deviceId)
  return {
    deviceId,
    fingerprint: bundle ? fingerprintFromPubB64(bundle.identityKey) : withoutKey,
    active: bundle !== null,
    listed,
    trust: resolveDeviceTrust(jid, deviceId),
    refused: refusedAt(jid, deviceId) !== undefined,
  }
}

export async function listOwnDevices(): Promise<{ own: OwnFingerprint | null; others: OwnDeviceRow[] }> {
  const own = await getFingerprint()
  const { account } = omemo
  if (!account) return { own, others: [] }
  const thisDevice = own?.deviceId ?? omemo.deviceId
  const others = (await fetchDeviceList(account)).filter((id) => id !== thisDevice)
  return {
    own,
    others: await Promise.all(others.map((id) => deviceRow(account, id, `(device ${id} – ключ недоступен)`))),
  }
}

/**
 * Devices on the contact's list, new ones first, and known ones that are off it now: they come back when they are used
 * again, also a stolen one.
 */
export async function listContactDevices(jid: string): Promise<OwnDeviceRow[]> {
  const listed = await fetchDeviceList(jid, { fresh: true })
  const known = [...confirmedDevices(jid), ...[...(deviceRoster(bareJid(jid)) ?? [])].map(Number)]
  const fresh = listed.filter((id) => !known.includes(id))
  const ids = isDeviceListUnreadable(jid) ? listed : [...new Set([...fresh, ...listed, ...known])]
  return Promise.all(ids.map((id) => deviceRow(jid, id, `(device ${id})`, listed.includes(id))))
}

function tellRefused(jid: string): void {
  announce('tremzor-omemo-device-refused')
  announce('tremzor-omemo-device-list-changed', { account: omemo.account, peer: bareJid(jid) })
}

/** The user's decision on many of somebody's devices at once, or on his own. */
export function refuseDevices(jid: string, devices: readonly number[]): void {
  inOneChange(() => devices.forEach((deviceId) => setDeviceTrust(jid, deviceId, 'untrusted')))
  tellRefused(jid)
}

/** Stores the user's decision about a contact's device. Messages that waited for it are sent. */
export function setContactDeviceTrust(jid: string, deviceId: number, level: TrustLevel, fingerprint?: string): void {
  setDeviceTrust(jid, deviceId, level, { expectedFingerprint: fingerprint })
  if (level !== 'verified') return tellRefused(jid)
  const tell = () => announce('tremzor-omemo-device-verified', { account: omemo.account, peer: bareJid(jid) })
  expectNewPins(jid) // the decision removes a foreign key that may be pinned for the device
  hydratePeerIdentityPins(jid).then(tell, tell)
}
