import { decisionsRestored } from '@/core/decisionCopy'
import { isRoom } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'
import { recordOf } from '@/core/json'
import { peopleToHandOver } from '@/crypto/trust/roomPeople'
import { changeTrustMap, readTrustMap, type TrustMap } from '@/crypto/trust/trustMap'
import type { OmemoSnapshot } from '@/crypto/worker/protocol'

/** Earlier versions restore these files too: they drop what has this name from the keys. */
const DECISIONS = 'devices:decisions'
const SAVED_AT = 'devices:savedAt'
const PEOPLE = 'devices:people'

/** Adds the user's decisions about devices, and about the people of his rooms, to a backup's keys. */
export async function withDecisions(account: string, keys: OmemoSnapshot): Promise<OmemoSnapshot> {
  await decisionsRestored()
  const rooms = useSession.getState().contacts.filter(isRoom)
  const people = Object.fromEntries(rooms.map(({ jid }) => [jid, peopleToHandOver(account, jid)]))
  return { ...keys, [DECISIONS]: readTrustMap(), [PEOPLE]: people, [SAVED_AT]: Date.now() }
}

export interface SavedDecisions {
  decisions: TrustMap
  /** Encrypted together with the keys, unlike the file's own date. 0 in files of earlier versions. */
  savedAt: number
  /** By room. */
  people: Readonly<Record<string, unknown>>
}

export function splitDecisions(opened: OmemoSnapshot): SavedDecisions & { identity: OmemoSnapshot } {
  const { [DECISIONS]: decisions, [PEOPLE]: people, [SAVED_AT]: savedAt, ...identity } = opened
  return {
    identity,
    decisions: (decisions ?? {}) as TrustMap,
    savedAt: Number(savedAt) || 0,
    people: recordOf(people),
  }
}

const REFUSED = 'refused:'

/** When each refused device was refused, by its key in the trust map. */
export const refusalsIn = (map: TrustMap): Record<string, number> =>
  Object.fromEntries(
    Object.entries(map).flatMap(([key, time]) =>
      key.startsWith(REFUSED) ? [[key.slice(REFUSED.length), Number(time)]] : [],
    ),
  )

/** A backup's decisions with what was refused after it, and no longer is. */
export function withRefusals(decisions: TrustMap, refused: Readonly<Record<string, number>>): TrustMap {
  const known = devicesOf(decisions)
  const later: Record<string, string> = {}
  for (const [device, time] of Object.entries(refused)) {
    const levels = (known.get(device) ?? []).map(([key]) => key).filter((key) => key.startsWith(device))
    for (const key of levels.length > 0 ? levels : [device]) later[key] = 'untrusted'
    later[REFUSED + device] = String(time)
  }
  for (const device of Object.keys(refusalsIn(decisions)).filter((refusal) => !(refusal in refused)))
    for (const [key, level] of known.get(device) ?? []) if (level === 'untrusted') later[key] = 'blind'
  const isOver = (key: string) => key.startsWith(REFUSED) && !(key.slice(REFUSED.length) in refused)
  return Object.fromEntries(Object.entries({ ...decisions, ...later }).filter(([key]) => !isOver(key)))
}

type Entries = [key: string, level: string][]

/** What a map has about each device. */
function devicesOf(map: TrustMap): Map<string, Entries> {
  const devices = new Map<string, Entries>()
  for (const entry of Object.entries(map)) {
    const device = entry[0].replace(/^(?:roster|refused|off):/, '').replace(/:fp:.*/, '')
    devices.set(device, [...(devices.get(device) ?? []), entry])
  }
  return devices
}

/**
 * Decided by the user. "untrusted" alone can also come about by itself, but earlier versions stored no more for a
 * refusal.
 */
const isDecided = (entries: Entries) =>
  entries.some(([key, level]) => level === 'verified' || key.startsWith('refused:'))
const isDistrusted = (entries: Entries) => entries.some(([, level]) => level === 'untrusted')
const isKnown = (entries: Entries) => entries.some(([key]) => key.startsWith('roster:'))
const ownerOf = (device: string) => device.slice(0, device.lastIndexOf(':'))

/**
 * Restores a backup's decisions. What the user decided on this device since then counts more. What this device merely
 * met doesn't: until the file was chosen, all that the server named counted as known, a thief's device too.
 */
export async function takeDecisions(decisions: TrustMap): Promise<void> {
  await decisionsRestored()
  const here = devicesOf(readTrustMap())
  const changes: Record<string, string | undefined> = {}
  const saved = devicesOf(decisions)
  const met = new Set([...saved].flatMap(([device, entries]) => (isKnown(entries) ? ownerOf(device) : [])))
  for (const [device, known] of here)
    if (!saved.has(device) && met.has(ownerOf(device)) && !isDecided(known)) changes[`roster:${device}`] = undefined
  for (const [device, entries] of saved) {
    const known = here.get(device) ?? []
    const isUnknownHere = isKnown(entries) && !isKnown(known)
    // What isn't among the known ones is distrusted by itself, not by the user.
    if (isDecided(known) || (isDistrusted(known) && !isUnknownHere && !isDecided(entries))) {
      // Of somebody without any known device, all that the server names would soon count as known again.
      const keyHere = known.find(([key]) => key.includes(':fp:'))?.[0]
      if (isUnknownHere && entries.some(([key]) => key === keyHere)) changes[`roster:${device}`] = 'blind'
      continue
    }
    // A device has several entries, which must all be of the same time.
    for (const [key] of known) changes[key] = undefined
    Object.assign(changes, Object.fromEntries(entries))
  }
  changeTrustMap(changes)
}
