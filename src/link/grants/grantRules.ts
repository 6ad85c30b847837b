/*
 * Turns unknown data into frozen grants and audit entries, or refuses it. Small guards check
 * single fields, the two entry validators combine them and build a fresh object from the named
 * fields alone, and the state validator checks the envelope before it passes the lists through
 * them. New grants go through the same validator as stored ones, so one set of limits holds for
 * both. Whether a grant runs right now is a separate question, because one whose time is over
 * still validates.
 */
import { isRecord } from '@/core/json'
import { isScreenSourceId } from '@/link/desk/deskMessage'
import type { TrustedMode } from '@/link/frames/packetBodies'
import type { PairedDevice } from '@/link/pairing/pairCache'
import { storedJid } from '@/link/storedForms'

/** Which stored grants count. A grant lets one linked device of a contact see one monitor for a while, unasked. */

export const MAX_GRANTS = 50
export const MAX_AUDIT = 120
/**
 * Thirty days in milliseconds. A grant of exactly this length passes, one millisecond more
 * doesn't.
 */
const LONGEST_MS = 30 * 24 * 3_600_000

export type GrantEvent = 'granted' | 'revoked' | 'connected'

export interface TrustedGrant {
  readonly id: string
  readonly peer: string
  readonly mode: TrustedMode
  readonly createdAt: number
  readonly expiresAt: number
  readonly sourceId: string
  readonly displayId: string
  readonly sourceName: string
  /** Exactly one. A device that is linked anew is another. */
  readonly devices: readonly PairedDevice[]
}

export interface GrantAuditEvent {
  /**
   * The entry's own id, not that of the grant it tells of.
   */
  readonly id: string
  readonly peer: string
  readonly mode: TrustedMode
  readonly event: GrantEvent
  readonly at: number
}

export interface TrustedAccessState {
  v: 2
  owner: string
  deviceId: string
  grants: readonly TrustedGrant[]
  /** Newest first. */
  audit: readonly GrantAuditEvent[]
}

const UUID = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/

const isId = (value: unknown): value is string => typeof value === 'string' && UUID.test(value)
/**
 * Whole milliseconds from 0 up. NaN, Infinity and numeric strings fail, so the subtraction of two
 * times further down stays exact.
 */
const isTime = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0
const isMode = (value: unknown): value is TrustedMode => value === 'view' || value === 'control'
/**
 * The address must already be in its stored form, since peers are compared with === later. The
 * owner can't be his own peer.
 */
const isPeerOf = (value: unknown, owner: string): value is string => storedJid(value) === value && value !== owner
const isEvent = (value: unknown): value is GrantEvent =>
  value === 'granted' || value === 'revoked' || value === 'connected'

/** "-1" and "-10" stand for no display and for all of them. */
const isDisplayId = (value: unknown): value is string =>
  typeof value === 'string' &&
  Number.isSafeInteger(Number(value)) &&
  String(Number(value)) === value &&
  value !== '-1' &&
  value !== '-10'

/**
 * \p{C} covers control and invisible format characters: a name with a line break is refused, not
 * cleaned.
 */
const isSourceName = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= 120 && value.trim() !== '' && !/\p{C}/u.test(value)

export const isGrantedDevice = (value: unknown): value is PairedDevice =>
  isRecord(value) &&
  Number.isInteger(value.id) &&
  (value.id as number) >= 0 &&
  (value.id as number) <= 999_999_999 &&
  typeof value.fingerprint === 'string' &&
  /^[\da-f]{64}$/.test(value.fingerprint)

/**
 * The end is exclusive: at now === expiresAt the grant is over. A clock set back to before
 * createdAt makes it inactive too.
 */
export const isGrantActive = ({ createdAt, expiresAt }: TrustedGrant, now: number): boolean =>
  createdAt <= now && now < expiresAt

export function validateTrustedGrant(value: unknown, owner: string): TrustedGrant | undefined {
  if (!isRecord(value)) return undefined
  const { id, peer, mode, createdAt, expiresAt, sourceId, displayId, sourceName, devices } = value
  if (!isId(id) || !isPeerOf(peer, owner) || !isMode(mode) || !isTime(createdAt) || !isTime(expiresAt)) return undefined
  if (expiresAt <= createdAt || expiresAt - createdAt > LONGEST_MS) return undefined
  if (!isScreenSourceId(sourceId) || !isDisplayId(displayId) || !isSourceName(sourceName)) return undefined
  if (!Array.isArray(devices) || devices.length !== 1 || !isGrantedDevice(devices[0])) return undefined
  // A copy with just these two fields, so that freezing doesn't touch the caller's object.
  const device = Object.freeze({ id: devices[0].id, fingerprint: devices[0].fingerprint })
  return Object.freeze({
    id,
    peer,
    mode,
    createdAt,
    expiresAt,
    sourceId,
    displayId,
    sourceName,
    devices: Object.freeze([device]),
  })
}

function validateGrantAudit(value: unknown, owner: string): GrantAuditEvent | undefined {
  if (!isRecord(value)) return undefined
  const { id, peer, mode, event, at } = value
  if (!isId(id) || !isPeerOf(peer, owner) || !isMode(mode) || !isEvent(event) || !isTime(at)) return undefined
  return Object.freeze({ id, peer, mode, event, at })
}

/** Broken entries are left out one by one; a state that can't be trusted as a whole gives none. */
export function validateTrustedState(
  { owner, deviceId }: { owner: string; deviceId: string },
  value: unknown,
): TrustedAccessState | undefined {
  if (!isRecord(value) || value.v !== 2 || value.owner !== owner || value.deviceId !== deviceId) return undefined
  // The raw length counts here: 51 entries refuse the whole state, even if some of them are
  // broken.
  if (!Array.isArray(value.grants) || value.grants.length > MAX_GRANTS) return undefined
  if (!Array.isArray(value.audit) || value.audit.length > MAX_AUDIT) return undefined
  const grants = value.grants.flatMap((grant) => validateTrustedGrant(grant, owner) ?? [])
  // Two grants for one peer leave it open which one holds, so the whole state is refused: one peer
  // in two grants gives 1 < 2. Broken entries are already gone by now and don't count as doubles.
  if (new Set(grants.map(({ peer }) => peer)).size < grants.length) return undefined
  return {
    v: 2,
    owner,
    deviceId,
    grants,
    audit: value.audit.flatMap((event) => validateGrantAudit(event, owner) ?? []),
  }
}
