import { serverNow } from '@/core/serverTime'
import type { OmemoSnapshot } from '@/crypto/worker/protocol'
import { hasDeviceIdentity, publicKeyOf, snapshotHasIdentity, snapshotSeq } from './snapshotFacts'

/** Keys that a backup replaced on this device. */
export interface ReplacedKeys {
  pubKey: string
  deviceId?: number
  /** With them this device wrote texts, which people can only read once they confirm its number. */
  hasWritten: boolean
}

/**
 * What a restored backup notes in the snapshot that it becomes. It is saved together with the keys: a browser that dies
 * at any later moment still knows what they replaced and what is left to do.
 */
export interface RestoreNote {
  /** Of the restored keys. */
  pubKey: string
  replaced: readonly ReplacedKeys[]
  /** Nothing is left to do. */
  done?: true
}

export function restoreNoteOf({ restored }: OmemoSnapshot): RestoreNote | undefined {
  return Array.isArray((restored as RestoreNote | undefined)?.replaced) ? (restored as RestoreNote) : undefined
}

/** From when on a snapshot has the key of every text that this device sent; undefined while nobody knows. */
export const sentTextsKnownSince = ({ sentTextsKnownSince: since }: OmemoSnapshot): number | undefined =>
  typeof since === 'number' ? since : undefined

export const knowingSentTextsFromNow = (snapshot: OmemoSnapshot): OmemoSnapshot => ({
  ...snapshot,
  sentTextsKnownSince: serverNow(),
})

/** Whether a backup put the first one in place of the other, and not the other way round since. */
export const hasReplaced = (snapshot: OmemoSnapshot, former: OmemoSnapshot): boolean =>
  snapshotSeq(snapshot) > snapshotSeq(former) &&
  (restoreNoteOf(snapshot)?.replaced ?? []).some((keys) => isIdentity(keys, former))

const isIdentity = ({ pubKey, deviceId }: ReplacedKeys, snapshot: OmemoSnapshot): boolean =>
  pubKey === publicKeyOf(snapshot) && deviceId === (snapshot.deviceId as number | undefined)

/** Received texts are kept with their message's digest, one's own without. */
const hasWritten = ({ keycache }: OmemoSnapshot): boolean =>
  Object.values((keycache ?? {}) as Record<string, unknown>).some((key) => !String(key).includes('#'))

/** A backup's keys, on their way to a device that has had these. */
export function noteRestore(snapshot: OmemoSnapshot, stored: readonly OmemoSnapshot[]): OmemoSnapshot {
  const replaced: ReplacedKeys[] = []
  for (const former of stored.filter(snapshotHasIdentity)) {
    const own = {
      pubKey: publicKeyOf(former),
      ...(hasDeviceIdentity(former) && { deviceId: former.deviceId }),
      hasWritten: hasWritten(former),
    }
    for (const keys of [...(restoreNoteOf(former)?.replaced ?? []), own]) {
      const isKnown = replaced.some(({ pubKey, deviceId }) => pubKey === keys.pubKey && deviceId === keys.deviceId)
      if (!isKnown && !isIdentity(keys, snapshot)) replaced.push(keys)
    }
  }
  return withRestoreNote(snapshot, replaced)
}

/** Keys that are older than the last ones in use: their sessions only read, and what was sent meanwhile isn't known. */
export const noteSetBack = (snapshot: OmemoSnapshot): OmemoSnapshot =>
  withRestoreNote(snapshot, restoreNoteOf(snapshot)?.replaced ?? [])

function withRestoreNote(snapshot: OmemoSnapshot, replaced: readonly ReplacedKeys[]): OmemoSnapshot {
  const restored: RestoreNote = { pubKey: publicKeyOf(snapshot), replaced }
  return knowingSentTextsFromNow({ ...snapshot, restored })
}
