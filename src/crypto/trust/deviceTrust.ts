import { fromBase64 } from '@/core/bytes'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { serverNow } from '@/core/serverTime'
import { flushSettingsMirror, useSettings } from '@/core/settings/settingsStore'
import { fingerprintOfIdentityKey, plainFingerprint } from '@/crypto/trust/fingerprint'
import { changeTrustMap, deviceRoster, readTrustMap, storedFingerprint } from '@/crypto/trust/trustMap'

export type TrustLevel = 'verified' | 'blind' | 'untrusted'

export interface DeviceTrust {
  level: TrustLevel | 'undecided'
  allowEncrypt: boolean
  allowDecrypt: boolean
  /** Why messages of the device aren't decrypted until the user decides. */
  reason?: 'identity_changed' | 'new_device'
}

export const TRUST_UI: Readonly<Record<DeviceTrust['level'], string>> = {
  blind: 'Слепое доверие',
  verified: 'Проверено',
  untrusted: 'Не доверено',
  undecided: 'Не проверено',
}

const MAX_DEVICE_ID = 2147483647

/** The identity key that each device showed last, by device key. Kept until the page closes. */
const pinnedFingerprints = new Map<string, string>()

export const trustKey = (jid: string, deviceId: number): string => `${bareJid(jid)}:${deviceId}`
const boundKey = (device: string, fingerprint: string) => `${device}:fp:${fingerprint}`
const rosterKey = (device: string) => `roster:${device}`
const refusalKey = (device: string) => `refused:${device}`

/**
 * Since when nothing counts that a device writes: since the user refused it, or since ever, as he had never trusted it
 * before. None for one that he didn't refuse.
 */
export function refusedAt(jid: string, deviceId: number): number | undefined {
  const time = Number(readTrustMap()[refusalKey(trustKey(jid, deviceId))])
  if (!(time > 0)) return undefined
  return isOutsideRoster(jid, deviceId) ? 0 : time
}

/** Whether something was written by a refused device, and not while the user trusted it. */
export const isRefusedWriting = (jid: string, deviceId: number | undefined, ts: number): boolean =>
  deviceId !== undefined && ts >= (refusedAt(jid, deviceId) ?? Infinity)

const absenceKey = (device: string) => `off:${device}`

const MAX_ABSENCES = 8

/** From when to when a device was off its owner's list; the last time is 0 while it still is. */
const absencesOf = (device: string): [from: number, to: number][] =>
  (readTrustMap()[absenceKey(device)]?.split(',') ?? []).map((times) => {
    const [from, to] = times.split('-').map(Number)
    return [from ?? 0, to ?? 0]
  })

/**
 * A device list was read: a device that is missing there, and comes back, may have been stolen meanwhile. Answers which
 * of the known ones came back.
 */
export function noteListed(jid: string, listed: readonly number[], known: readonly number[]): number[] {
  const changes: Record<string, string> = {}
  const returned: number[] = []
  for (const id of known) {
    const device = trustKey(jid, id)
    const absences = absencesOf(device)
    const last = absences.at(-1)
    const isAway = last?.[1] === 0
    if (listed.includes(id) !== isAway) continue
    if (isAway) {
      last[1] = serverNow()
      returned.push(id)
    } else absences.push([serverNow(), 0])
    // The two oldest are merged: otherwise a thief could change the list until the one that counts is forgotten.
    if (absences.length > MAX_ABSENCES) absences.splice(0, 2, [absences[0]![0], absences[1]![1]])
    changes[absenceKey(device)] = absences.map((times) => times.join('-')).join(',')
  }
  changeTrustMap(changes)
  return returned
}

/** Whether a known device was off its owner's list at that time, as far as this one knows. */
export const wasOffList = (jid: string, deviceId: number, ts: number): boolean =>
  absencesOf(trustKey(jid, deviceId)).some(([from, to]) => ts >= from && ts <= (to || Infinity))

const levelAt = (key: string): TrustLevel | null => {
  const level = readTrustMap()[key]
  return level === 'verified' || level === 'blind' || level === 'untrusted' ? level : null
}

/** Trust on first use, for devices that a contact had when we met. */
const getBlindTrust = (): boolean => useSettings.getState().omemoBlindTrust !== false

const isOutsideRoster = (jid: string, deviceId: number) => deviceRoster(bareJid(jid))?.has(String(deviceId)) === false

/**
 * Remembers the first devices of a contact as its known ones. Later ones count as new until the user verifies them,
 * so a server can't slip in a reader.
 */
export function seedDeviceBaseline(jid: string, deviceIds: readonly number[]): void {
  const listed = deviceIds.filter((id) => Number.isSafeInteger(id) && id > 0).map(String)
  const bare = bareJid(jid)
  if (listed.length === 0 || deviceRoster(bare)) return
  const prefix = `${bare}:`
  const bound = Object.keys(readTrustMap())
    .filter((key) => key.startsWith(prefix) && key.includes(':fp:'))
    .map((key) => key.slice(prefix.length).split(':', 1)[0]!)
  const known = bound.length > 0 ? bound : listed
  changeTrustMap(Object.fromEntries(known.map((id) => [rosterKey(prefix + id), 'blind'])))
}

/** Notes the key that a device presents. False when it is unusable or isn't the one we know the device by. */
export function pinDeviceIdentity(jid: string, deviceId: number, identityKeyB64: string): boolean {
  const fingerprint = decodedFingerprint(identityKeyB64)
  if (!fingerprint) return false
  const device = trustKey(jid, deviceId)
  pinnedFingerprints.set(device, fingerprint)
  const stored = storedFingerprint(device)
  if (stored === fingerprint) return true
  if (stored !== undefined) {
    // A confirmed device stays confirmed, with its own key: without it, the person's other devices would be trusted
    // again.
    if (levelAt(boundKey(device, stored)) !== 'verified') changeTrustMap({ [boundKey(device, stored)]: 'untrusted' })
    log.warn('omemo', 'device identity changed - encryption blocked', { jid: bareJid(jid), deviceId })
    return false
  }
  const legacyKey = String(deviceId)
  const refused = (levelAt(device) ?? levelAt(legacyKey)) === 'untrusted' || isOutsideRoster(jid, deviceId)
  changeTrustMap({
    [boundKey(device, fingerprint)]: !refused && getBlindTrust() ? 'blind' : 'untrusted',
    [device]: undefined,
    [legacyKey]: undefined,
  })
  return true
}

/** The user confirmed this device with another key than this one. */
export function isConfirmedWithOtherKey(jid: string, deviceId: number, identityKeyB64: string): boolean {
  const device = trustKey(jid, deviceId)
  const stored = storedFingerprint(device)
  if (stored === undefined || levelAt(boundKey(device, stored)) !== 'verified') return false
  return decodedFingerprint(identityKeyB64) !== stored
}

function decodedFingerprint(identityKeyB64: string): string | null {
  try {
    return fingerprintOfIdentityKey(fromBase64(identityKeyB64))
  } catch {
    return null
  }
}

/** Stores the user's decision. Throws with a text for the user when it can't hold for the key that the device shows. */
export function setDeviceTrust(
  jid: string,
  deviceId: number,
  level: TrustLevel,
  { expectedFingerprint }: { expectedFingerprint?: string } = {},
): void {
  const device = trustKey(jid, deviceId)
  const stored = storedFingerprint(device)
  const current = pinnedFingerprints.get(device) ?? stored
  if (stored !== undefined && current !== stored && level !== 'untrusted')
    throw new Error('Ключ устройства изменился. Подтвердите личность собеседника на другом устройстве.')
  if (level === 'verified') {
    if (!current) throw new Error('Сначала загрузите отпечаток устройства.')
    if (expectedFingerprint && plainFingerprint(expectedFingerprint) !== current)
      throw new Error('Отпечаток устройства изменился. Обновите список и сравните его ещё раз.')
  }
  const refused = refusalKey(device)
  changeTrustMap({
    [String(deviceId)]: undefined,
    ...(current ? { [boundKey(device, stored ?? current)]: level, [device]: undefined } : { [device]: level }),
    ...(current && level === 'verified' && { [rosterKey(device)]: 'verified' }),
    [refused]: level === 'untrusted' ? (readTrustMap()[refused] ?? String(serverNow())) : undefined,
  })
  if (level !== 'blind') void flushSettingsMirror() // after a crash the profile folder's word counts
  log.info('omemo', 'trust set', { jid: bareJid(jid), deviceId, level })
}

/** The stored decision about a device, whatever it allows. */
function deviceTrustLevel(jid: string, deviceId: number): TrustLevel | null {
  const device = trustKey(jid, deviceId)
  const stored = storedFingerprint(device)
  if (stored !== undefined) {
    const pinned = pinnedFingerprints.get(device)
    return pinned !== undefined && pinned !== stored ? 'untrusted' : levelAt(boundKey(device, stored))
  }
  if (isOutsideRoster(jid, deviceId)) return 'untrusted'
  return levelAt(device) ?? levelAt(String(deviceId))
}

/** What may pass between us and a device. With `recordUnknown` a device met for the first time is remembered. */
export function resolveDeviceTrust(
  jid: string,
  deviceId: number,
  { recordUnknown = true }: { recordUnknown?: boolean } = {},
): DeviceTrust {
  const device = trustKey(jid, deviceId)
  const stored = storedFingerprint(device)
  const pinned = pinnedFingerprints.get(device)
  const closed = { level: 'untrusted', allowEncrypt: false, allowDecrypt: false } as const
  if (stored !== undefined && pinned !== undefined && pinned !== stored)
    return { ...closed, reason: 'identity_changed' }
  const level = deviceTrustLevel(jid, deviceId)
  if (stored !== undefined && level === 'verified') return { level, allowEncrypt: true, allowDecrypt: true }
  // A refused device no longer waits for a decision: its messages show, and are marked.
  if (isOutsideRoster(jid, deviceId) && refusedAt(jid, deviceId) === undefined)
    return { ...closed, reason: 'new_device' }
  if (level) return { level, allowEncrypt: level !== 'untrusted', allowDecrypt: true }
  if (!getBlindTrust()) return { level: 'undecided', allowEncrypt: false, allowDecrypt: true }
  if (recordUnknown) setDeviceTrust(jid, deviceId, 'blind')
  return { level: 'blind', allowEncrypt: true, allowDecrypt: true }
}

export const canEncryptToDevice = (jid: string, deviceId: number): boolean =>
  resolveDeviceTrust(jid, deviceId).allowEncrypt

/** Whether what the device writes stays closed until the user has decided on it. */
export const awaitsDecision = (jid: string, deviceId: number): boolean =>
  resolveDeviceTrust(jid, deviceId, { recordUnknown: false }).reason !== undefined

/** The same, without remembering the device. */
export const isTrustedDevice = (jid: string, deviceId: number): boolean =>
  resolveDeviceTrust(jid, deviceId, { recordUnknown: false }).allowEncrypt

/** A device whose fingerprint the user compared and that still shows that key. */
export function verifiedDevice(jid: string, deviceId: number): { id: number; fingerprint: string } | null {
  if (!Number.isInteger(deviceId) || deviceId < 1 || deviceId > MAX_DEVICE_ID) return null
  const fingerprint = storedFingerprint(trustKey(jid, deviceId))
  if (!fingerprint || !/^[0-9a-f]{64}$/.test(fingerprint)) return null
  return deviceTrustLevel(jid, deviceId) === 'verified' ? { id: deviceId, fingerprint } : null
}

/** A person's devices that the user confirmed, also those that are off his list now. */
export const confirmedDevices = (jid: string): number[] =>
  listDeviceTrust(jid).flatMap(({ deviceId }) => (verifiedDevice(jid, deviceId) ? [deviceId] : []))

/** Verified by fingerprint, but not yet among the contact's known devices. */
export function isVerifiedRosterDevice(jid: string, deviceId: number): boolean {
  const device = trustKey(jid, deviceId)
  const stored = storedFingerprint(device)
  return stored !== undefined && levelAt(boundKey(device, stored)) === 'verified' && isOutsideRoster(jid, deviceId)
}

/** Counts a verified device among the known ones, once the key that it publishes was seen to be the verified one. */
export function adoptVerifiedDevice(jid: string, deviceId: number): boolean {
  const device = trustKey(jid, deviceId)
  const stored = storedFingerprint(device)
  if (stored === undefined || pinnedFingerprints.get(device) !== stored) return false
  if (levelAt(boundKey(device, stored)) !== 'verified') return false
  seedDeviceBaseline(jid, [deviceId])
  changeTrustMap({ [rosterKey(device)]: 'verified' })
  return true
}

interface DeviceTrustEntry {
  deviceId: number
  level: string
  key: string
}

/** The stored decisions about a contact's devices, with those of the oldest form, which name no contact. */
export function listDeviceTrust(jid: string): DeviceTrustEntry[] {
  const prefix = `${bareJid(jid)}:`
  const entries = new Map<number, DeviceTrustEntry>()
  for (const [key, level] of Object.entries(readTrustMap())) {
    const id = key.startsWith(prefix) ? key.slice(prefix.length).split(':', 1)[0]! : key
    const deviceId = /^[1-9]\d*$/.test(id) ? Number(id) : 0
    if (!Number.isSafeInteger(deviceId) || deviceId === 0 || entries.has(deviceId)) continue
    entries.set(deviceId, { deviceId, level, key })
  }
  return [...entries.values()].toSorted((a, b) => a.deviceId - b.deviceId)
}
