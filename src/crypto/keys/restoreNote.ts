import { serverNow } from '@/core/serverTime'
import type { OmemoSnapshot } from '@/crypto/worker/protocol'
import { hasDeviceIdentity, publicKeyOf, snapshotHasIdentity, snapshotSeq } from './snapshotFacts'

/** Keys that a backup replaced on this device. */
export interface ReplacedKeys {
  pubKey: string
  deviceId?: number
  /**
   * Their number stays on the account's list: another device goes on with them, or texts were written with them, which
   * people can only read once they confirm it.
   */
  stays: boolean
}

/**
 * What a restored backup notes in the snapshot that it becomes. It is saved together with the keys: a browser that dies
 * at any later moment still knows what they replaced and what is left to do.
 */
export interface RestoreNote {
  /** The keys came in a file: another device had them, and may have them still. */
  fromFile?: true
  /** Of the restored keys. */
  pubKey: string
  replaced: readonly ReplacedKeys[]
  /** Nothing is left to do. */
  done?: true | undefined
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

/** For a backup: all of this is about the device and not about its keys, and earlier versions would carry it along. */
export const withoutNotes = (snapshot: OmemoSnapshot): OmemoSnapshot => ({
  ...snapshot,
  restored: undefined,
  sentTextsKnownSince: undefined,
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

/** Keys that replace these on a device. `isLeft`: nobody has the replaced ones any more. */
export function noteReplacement(
  snapshot: OmemoSnapshot,
  stored: readonly OmemoSnapshot[],
  { isLeft }: { isLeft: boolean },
): OmemoSnapshot {
  const replaced: ReplacedKeys[] = []
  for (const former of stored.filter(snapshotHasIdentity)) {
    const own = {
      pubKey: publicKeyOf(former),
      ...(hasDeviceIdentity(former) && { deviceId: former.deviceId }),
      stays: !isLeft || hasWritten(former),
    }
    for (const keys of [...(restoreNoteOf(former)?.replaced ?? []), own]) {
      const isKnown = replaced.some(({ pubKey, deviceId }) => pubKey === keys.pubKey && deviceId === keys.deviceId)
      if (!isKnown && !isIdentity(keys, snapshot)) replaced.push(keys)
    }
  }
  return withNote(snapshot, { replaced, ...(isLeft && { fromFile: true }) })
}

/** Keys that are older than the last ones in use: their sessions only read, and what was sent meanwhile isn't known. */
export const noteSetBack = (snapshot: OmemoSnapshot): OmemoSnapshot =>
  withNote(snapshot, { replaced: [], ...restoreNoteOf(snapshot), done: undefined })

function withNote(snapshot: OmemoSnapshot, note: Omit<RestoreNote, 'pubKey'>): OmemoSnapshot {
  const restored: RestoreNote = { ...note, pubKey: publicKeyOf(snapshot) }
  return knowingSentTextsFromNow({ ...snapshot, restored })
}
