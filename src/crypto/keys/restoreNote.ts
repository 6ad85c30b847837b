import { serverNow } from '@/core/serverTime'
import type { OmemoSnapshot } from '@/crypto/worker/protocol'
import { hasDeviceIdentity, publicKeyOf, snapshotHasIdentity, snapshotSeq } from './snapshotFacts'

/** Keys that a backup replaced on this device. */
interface ReplacedKeys {
  pubKey: string
  deviceId?: number
  /**
   * Their device id stays on the account's list: another device still uses them, or messages were sent with them, which
   * people can only read once they confirm it.
   */
  stays: boolean
}

/**
 * What a restored backup notes beside the keys. Both are saved together: a browser that dies at any later moment still
 * knows which keys were replaced and what is left to do.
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

/** Since when the snapshot has the key of every message that this device sent; undefined while nobody knows. */
export const sentTextsKnownSince = ({ sentTextsKnownSince: since }: OmemoSnapshot): number | undefined =>
  typeof since === 'number' ? since : undefined

export const knowingSentTextsFromNow = (snapshot: OmemoSnapshot): OmemoSnapshot => ({
  ...snapshot,
  sentTextsKnownSince: serverNow(),
})

/** Leaves the notes out of a backup: they are about this device, and earlier versions would carry them along. */
export const withoutNotes = (snapshot: OmemoSnapshot): OmemoSnapshot => ({
  ...snapshot,
  restored: undefined,
  sentTextsKnownSince: undefined,
})

/** Whether the first snapshot is the one that replaced the other. */
export const hasReplaced = (snapshot: OmemoSnapshot, former: OmemoSnapshot): boolean =>
  snapshotSeq(snapshot) > snapshotSeq(former) &&
  (restoreNoteOf(snapshot)?.replaced ?? []).some((keys) => isIdentity(keys, former))

const isIdentity = ({ pubKey, deviceId }: ReplacedKeys, snapshot: OmemoSnapshot): boolean =>
  pubKey === publicKeyOf(snapshot) && deviceId === (snapshot.deviceId as number | undefined)

/** Cached keys of received messages have a digest; those of own messages have none. */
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

/** For keys older than the last ones in use: their sessions only receive, and what was sent meanwhile isn't known. */
export const noteSetBack = (snapshot: OmemoSnapshot): OmemoSnapshot =>
  withNote(snapshot, { replaced: [], ...restoreNoteOf(snapshot), done: undefined })

function withNote(snapshot: OmemoSnapshot, note: Omit<RestoreNote, 'pubKey'>): OmemoSnapshot {
  const restored: RestoreNote = { ...note, pubKey: publicKeyOf(snapshot) }
  return knowingSentTextsFromNow({ ...snapshot, restored })
}
