import { profileBridge } from '@/core/account/profileFolder'
import { areSettingsStored, useSettings } from '@/core/settings/settingsStore'
import { decisionCopy } from '@/core/decisionCopy'

/**
 * Every decision about devices, by key. `jid` is bare and `id` decimal:
 * - `jid:id:fp:fingerprint`: the level of exactly that key
 * - `jid:id`: a level set before the device's key was known
 * - `id`: the oldest form, read but never written
 * - `roster:jid:id`: the device belongs to the contact's known devices; "verified" if the user ever confirmed it
 * - `refused:jid:id`: when the user refused the device, in milliseconds. "untrusted" alone also arises by itself.
 * - `off:jid:id`: when the device was off its owner's list, as `from-to,from-0`; 0 while it still is
 */
export type TrustMap = Readonly<Record<string, string>>

interface TrustIndex {
  rosters: Map<string, Set<string>>
  fingerprints: Map<string, string>
  /** People with a device that the user confirmed, whatever became of it. */
  confirmed: Set<string>
}

const indexes = new WeakMap<TrustMap, TrustIndex>()

export const readTrustMap = (): TrustMap => useSettings.getState().omemoDeviceTrust

const copy = decisionCopy<TrustMap>(
  'tremzor.omemo.deviceTrust',
  readTrustMap,
  (omemoDeviceTrust) => {
    useSettings.getState().patch({ omemoDeviceTrust })
    return areSettingsStored()
  },
  () => !profileBridge(), // a shell's profile folder has them without a second copy
)

/** What the user must know about a decision that was just made; empty when it is stored. */
export const decisionWarning = async (): Promise<string> =>
  areSettingsStored() || (await copy.kept()) ? '' : 'Решение действует до перезапуска: в хранилище браузера нет места.'

/** Writing costs a save of all settings, so it happens only on a real change. */
export function changeTrustMap(changes: Record<string, string | undefined>): void {
  const map = readTrustMap()
  if (Object.entries(changes).every(([key, value]) => map[key] === value)) return
  const next: Record<string, string> = { ...map }
  for (const [key, value] of Object.entries(changes)) {
    if (value === undefined) delete next[key]
    else next[key] = value
  }
  useSettings.getState().patch({ omemoDeviceTrust: next })
  if (!profileBridge()) copy.save(areSettingsStored())
}

/** Encryption asks for every device of every recipient, several times a message: one walk per map answers them all. */
function indexOf(map: TrustMap): TrustIndex {
  const known = indexes.get(map)
  if (known) return known
  const index: TrustIndex = { rosters: new Map(), fingerprints: new Map(), confirmed: new Set() }
  for (const [key, level] of Object.entries(map)) {
    const device = /^roster:(.+):([^:]+)$/.exec(key)
    if (device) {
      const roster = index.rosters.get(device[1]!) ?? new Set()
      index.rosters.set(device[1]!, roster.add(device[2]!))
      if (level === 'verified') index.confirmed.add(device[1]!)
      continue
    }
    const bound = key.indexOf(':fp:')
    const deviceKey = key.slice(0, bound)
    if (bound > 0 && level === 'verified') index.confirmed.add(deviceKey.slice(0, deviceKey.lastIndexOf(':')))
    if (bound > 0 && !index.fingerprints.has(deviceKey)) index.fingerprints.set(deviceKey, key.slice(bound + 4))
  }
  indexes.set(map, index)
  return index
}

/** Ids of the contact's known devices; none before its device list was first seen. */
export const deviceRoster = (jid: string): ReadonlySet<string> | undefined => indexOf(readTrustMap()).rosters.get(jid)

export const hasConfirmedDevice = (jid: string): boolean => indexOf(readTrustMap()).confirmed.has(jid)

export const storedFingerprint = (deviceKey: string): string | undefined =>
  indexOf(readTrustMap()).fingerprints.get(deviceKey)
