import { decisionsRestored, itemsCopy } from '@/core/decisionCopy'
import { writeItem } from '@/core/storedItem'
import { changeNotice, followStorage } from '@/link/changeNotice'
import {
  type GrantAuditEvent,
  type GrantEvent,
  isGrantActive,
  isGrantedDevice,
  MAX_AUDIT,
  MAX_GRANTS,
  type TrustedAccessState,
  type TrustedGrant,
  validateTrustedGrant,
  validateTrustedState,
} from '@/link/grants/grantRules'
import { isPairAwaited } from '@/link/pairing/awaitedPairs'
import { getLinkPair, onLinkPairChange, type PairedDevice, samePair } from '@/link/pairing/pairCache'
import { isLinkNumber, storedJid } from '@/link/storedForms'

/**
 * Who may see or control this computer without a question, and what became of it. Every change and every entry is
 * written down with it: a grant whose trace can't be stored isn't given, nor used.
 */

const KEY_PREFIX = 'tremzor.link.trusted.v2:'
const LONGEST_STATE = 512_000

/** One account on this computer. */
interface Place {
  owner: string
  deviceId: string
  key: string
}

let lastRead: { key: string; text: string; state: TrustedAccessState | undefined } | undefined

const changes = changeNotice((tell) => {
  void decisionsRestored().then(tell)
  const unfollow = [followStorage(KEY_PREFIX, tell), onLinkPairChange(tell)]
  return () => unfollow.forEach((stop) => stop())
})

/** Also hears of other windows, and of links between devices that were made or broken. */
export const subscribeTrustedAccess = changes.subscribe

const copy = itemsCopy('tremzor.link.trusted', KEY_PREFIX, (key, text) => localStorage.setItem(key, text))

function placeOf(account: string, deviceId: string): Place | undefined {
  const owner = storedJid(account)
  return owner && isLinkNumber(deviceId)
    ? { owner, deviceId, key: `${KEY_PREFIX}${encodeURIComponent(owner)}:${deviceId}` }
    : undefined
}

function parseState(place: Place, text: string): TrustedAccessState | undefined {
  try {
    return text.length > LONGEST_STATE ? undefined : validateTrustedState(place, JSON.parse(text))
  } catch {
    return undefined
  }
}

/** None when it can't be read or trusted: then nothing may be opened by it, and nothing written over it. */
function loadTrustedState(place: Place): TrustedAccessState | undefined {
  if (copy.isNewest() === undefined) return undefined // local storage may have a grant that was taken back
  let text: string | null
  try {
    text = localStorage.getItem(place.key)
  } catch {
    return undefined
  }
  if (text === null) return { v: 2, owner: place.owner, deviceId: place.deviceId, grants: [], audit: [] }
  if (lastRead?.key !== place.key || lastRead.text !== text)
    lastRead = { key: place.key, text, state: parseState(place, text) }
  return lastRead.state
}

function saveTrustedState(
  place: Place,
  state: TrustedAccessState,
  grants: readonly TrustedGrant[],
  { peer, mode }: TrustedGrant,
  event: GrantEvent,
): boolean {
  const entry: GrantAuditEvent = { id: crypto.randomUUID(), peer, mode, event, at: Date.now() }
  const store = (audit: readonly GrantAuditEvent[]) => {
    const next: TrustedAccessState = { ...state, grants, audit }
    return writeItem(place.key, JSON.stringify(next))
  }
  // A full storage mustn't keep a door open: without the older entries there is always room to take a grant back.
  if (!store([entry, ...state.audit].slice(0, MAX_AUDIT)) && !(event === 'revoked' && store([entry]))) return false
  copy.save(true)
  changes.tell()
  return true
}

const currentPair = (place: Place, peer: string) => getLinkPair(place.owner, peer, place.deviceId)

/** A code that nobody took yet links nobody. */
export function hasLinkPair(owner: string, deviceId: string, peer: string): boolean {
  const place = placeOf(owner, deviceId)
  const pair = place && currentPair(place, peer)
  return Boolean(pair && !isPairAwaited(pair))
}

export function isPairedDevice(owner: string, deviceId: string, peer: string, device: PairedDevice): boolean {
  const place = placeOf(owner, deviceId)
  const pair = place && currentPair(place, peer)
  return Boolean(pair && isGrantedDevice(device) && samePair(device, pair))
}

type GrantRequest = Pick<TrustedGrant, 'peer' | 'mode' | 'expiresAt' | 'sourceId' | 'displayId' | 'sourceName'>

/** In place of the contact's earlier grant. */
export function grantTrustedAccess(owner: string, deviceId: string, request: GrantRequest): boolean {
  const place = placeOf(owner, deviceId)
  const peer = storedJid(request.peer)
  const state = place && loadTrustedState(place)
  if (!state || !peer || peer === place.owner) return false
  const device = currentPair(place, peer)
  const now = Date.now()
  const { mode, expiresAt, sourceId, displayId, sourceName } = request
  const grant = validateTrustedGrant(
    {
      id: crypto.randomUUID(),
      peer,
      mode,
      createdAt: now,
      expiresAt,
      sourceId,
      displayId,
      sourceName,
      devices: device ? [device] : [],
    },
    place.owner,
  )
  const others = state.grants.filter((other) => other.peer !== peer && isGrantActive(other, now))
  if (!grant || others.length >= MAX_GRANTS) return false
  return saveTrustedState(place, state, [...others, grant], grant, 'granted')
}

/** True when the contact has no grant left. */
export function revokeTrustedAccess(owner: string, deviceId: string, contact: string): boolean {
  const place = placeOf(owner, deviceId)
  const peer = storedJid(contact)
  const state = place && loadTrustedState(place)
  if (!state || !peer) return false
  const grant = state.grants.find((other) => other.peer === peer)
  if (!grant) return true
  const left = state.grants.filter((other) => other !== grant)
  return saveTrustedState(place, state, left, grant, 'revoked')
}

export function getActiveGrants(owner: string, deviceId: string): TrustedGrant[] {
  const place = placeOf(owner, deviceId)
  const now = Date.now()
  return (place && loadTrustedState(place)?.grants.filter((grant) => isGrantActive(grant, now))) ?? []
}

export function getGrantAudit(owner: string, deviceId: string): GrantAuditEvent[] {
  const place = placeOf(owner, deviceId)
  return [...((place && loadTrustedState(place)?.audit) ?? [])]
}

/** The grant that lets this device of the contact in now. */
export function findUsableGrant(
  owner: string,
  deviceId: string,
  contact: string,
  device: PairedDevice | null | undefined,
): TrustedGrant | null {
  const peer = storedJid(contact)
  if (!copy.isNewest() || !peer || !device || !isPairedDevice(owner, deviceId, peer, device)) return null
  const grants = getActiveGrants(owner, deviceId)
  return grants.find((grant) => grant.peer === peer && grant.devices.some((own) => samePair(own, device))) ?? null
}

/** Before anybody gets in by a grant; false refuses him. */
export function recordGrantConnected(
  owner: string,
  deviceId: string,
  { peer, id }: Pick<TrustedGrant, 'peer' | 'id'>,
): boolean {
  const place = placeOf(owner, deviceId)
  const state = place && loadTrustedState(place)
  const grant = state?.grants.find((other) => other.peer === peer && other.id === id)
  if (!state || !grant || !isGrantActive(grant, Date.now())) return false
  if (!grant.devices.some((device) => isPairedDevice(owner, deviceId, peer, device))) return false
  return saveTrustedState(place, state, state.grants, grant, 'connected')
}
