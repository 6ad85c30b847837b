/*
 * Runs the grant store against real local storage with a fixed clock: giving, using, recording and
 * taking back, then the limits, a storage that refuses, damaged states and change notices. The
 * helpers fix one owner, one device number and one contact, so a test names only what differs.
 * Each test starts with empty local storage and a fresh pair for Boris, while the restored
 * decisions are awaited once for the whole run.
 */
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { decisionsRestored } from '@/core/decisionCopy'
import type { TrustedAccessState } from '@/link/grants/grantRules'
import {
  findUsableGrant,
  getActiveGrants,
  getGrantAudit,
  grantTrustedAccess,
  recordGrantConnected,
  revokeTrustedAccess,
  subscribeTrustedAccess,
} from '@/link/grants/trustedGrants'
import { cacheLinkPair, getLinkPair } from '@/link/pairing/pairCache'
import { linkPairScope } from '@/link/pairing/pairScope'

const ME = 'anna@kavinta.test'
const HERE = '111111111'
const BORIS = 'boris@kavinta.test'
/**
 * Spelled out as placeOf builds it, with @ encoded as %40, so a changed key format fails here.
 */
const KEY = `tremzor.link.trusted.v2:anna%40kavinta.test:${HERE}`
const HOUR = 3_600_000
const MONTH = 30 * 24 * HOUR

/**
 * Another mark gives another fingerprint under the same device number, which is how a device
 * linked anew looks.
 */
const pairWith = (peer: string, mark = 'a') =>
  cacheLinkPair(linkPairScope(ME, HERE, peer)!, { peerId: '222222222', fingerprint: mark.repeat(64) })
const grant = (fields: Partial<Parameters<typeof grantTrustedAccess>[2]> = {}) =>
  grantTrustedAccess(ME, HERE, {
    peer: BORIS,
    mode: 'view',
    expiresAt: Date.now() + HOUR,
    sourceId: 'screen:1:0',
    displayId: '1',
    sourceName: 'Монитор 1',
    ...fields,
  })
const usable = () => findUsableGrant(ME, HERE, BORIS, getLinkPair(ME, BORIS, HERE))
const events = () => getGrantAudit(ME, HERE).map(({ event }) => event)
const stored = () => JSON.parse(localStorage.getItem(KEY)!) as TrustedAccessState

beforeAll(async () => {
  emptyDatabases()
  // loadTrustedState gives nothing while copy.isNewest() is undefined, so the restore is awaited
  // first, ahead of the fake timers.
  await decisionsRestored()
})
beforeEach(() => {
  // A standing clock makes the expiry limits exact to the millisecond.
  vi.useFakeTimers({ now: 1_767_000_000_000 })
  localStorage.clear()
  pairWith(BORIS)
})
afterEach(() => vi.useRealTimers())

it('lets the linked device in until the time is over, and writes everything down', () => {
  expect(grant({ mode: 'control' })).toBe(true)
  const first = usable()!
  expect(first).toMatchObject({ mode: 'control', devices: [{ id: 222222222 }] })
  expect(recordGrantConnected(ME, HERE, first)).toBe(true)
  expect(grant()).toBe(true) // in place of the first
  // The second grant got a new id, so the replaced one is no longer found.
  expect(recordGrantConnected(ME, HERE, first)).toBe(false)
  expect(getActiveGrants(ME, HERE)).toHaveLength(1)
  vi.advanceTimersByTime(HOUR)
  // Now equals expiresAt, and the end is exclusive.
  expect(usable()).toBeNull()
  expect(revokeTrustedAccess(ME, HERE, BORIS)).toBe(true)
  // The first call still finds the ended grant in the state and records its removal; the second
  // finds none, returns true and writes no entry. That is why four events follow, newest first.
  expect(revokeTrustedAccess(ME, HERE, BORIS)).toBe(true)
  expect(events()).toEqual(['revoked', 'granted', 'connected', 'granted'])
})

it('ends with the link between the devices, also when they are linked anew', () => {
  grant()
  const { id } = usable()!
  pairWith(BORIS, 'b')
  expect(usable()).toBeNull()
  expect(recordGrantConnected(ME, HERE, { peer: BORIS, id })).toBe(false)
})

// The last column says whether the grant is given. A display must read the same after a trip
// through Number: "01" and "+1" come back as "1", "-0" and the empty text as "0", so they fail.
it.each([
  ['for 30 days', { expiresAt: 1_767_000_000_000 + MONTH }, true],
  ['for longer', { expiresAt: 1_767_000_000_000 + MONTH + 1 }, false],
  ['until now', { expiresAt: 1_767_000_000_000 }, false],
  ['to oneself', { peer: ME }, false],
  ['to somebody without a linked device', { peer: 'carol@kavinta.test' }, false],
  ['for a window', { sourceId: 'window:1:0' }, false],
  ['for a monitor without a name', { sourceName: ' ' }, false],
  ...['-5', '0'].map((displayId) => [`for display ${displayId}`, { displayId }, true] as const),
  ...['-1', '-10', '01', '+1', '1.5', '-0', ''].map(
    (displayId) => [`for display ${displayId}`, { displayId }, false] as const,
  ),
] as const)('a grant %s', (_name, fields, given) => {
  expect(grant(fields)).toBe(given)
  expect(getActiveGrants(ME, HERE)).toHaveLength(given ? 1 : 0)
})

it('fifty people at most, not counting those whose time is over', () => {
  for (let i = 0; i < 50; i++) {
    pairWith(`p${i}@kavinta.test`)
    // The first of the fifty ends after one hour, the others after two.
    grant({ peer: `p${i}@kavinta.test`, expiresAt: Date.now() + (i ? 2 : 1) * HOUR })
  }
  expect(grant()).toBe(false)
  vi.advanceTimersByTime(HOUR)
  // With that first one over, 49 others are active and the new grant makes 50 again.
  expect(grant()).toBe(true)
  expect(stored().grants).toHaveLength(50)
})

it('the trail keeps the newest 120 events', () => {
  // Only the first grant is for control. The 121st entry pushes it out, so the oldest one left
  // says view.
  for (let i = 0; i < 121; i++) grant({ mode: i ? 'view' : 'control' })
  expect(getGrantAudit(ME, HERE)).toHaveLength(120)
  expect(getGrantAudit(ME, HERE).at(-1)!.mode).toBe('view')
})

it('nothing without its trace: a storage that refuses gives and opens nothing', () => {
  grant()
  const own = usable()!
  // Revoking tries a second, shorter text, and that is refused as well.
  const refused = vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
    throw new Error('full')
  })
  expect([
    grant({ mode: 'control' }),
    recordGrantConnected(ME, HERE, own),
    revokeTrustedAccess(ME, HERE, BORIS),
  ]).toEqual([false, false, false])
  refused.mockRestore()
  // The earlier text was never replaced, so the old grant still stands.
  expect(usable()).toEqual(own)
})

it('hostile: a state that cannot be trusted opens nothing and is never written over', () => {
  grant()
  const state = stored()
  const [own] = state.grants
  // Each text fails as a whole: bad JSON, no record, another owner, another device, two grants for
  // one peer, grants that are no list, and a text over 512,000 characters.
  const broken = [
    '{',
    'null',
    JSON.stringify({ ...state, owner: BORIS }),
    JSON.stringify({ ...state, deviceId: '333333333' }),
    JSON.stringify({ ...state, grants: [own, own] }),
    JSON.stringify({ ...state, grants: {} }),
    JSON.stringify({ ...state, pad: 'x'.repeat(512_000) }),
  ]
  for (const text of broken) {
    localStorage.setItem(KEY, text)
    expect(usable()).toBeNull()
    expect([grant(), revokeTrustedAccess(ME, HERE, BORIS), recordGrantConnected(ME, HERE, own!)]).toEqual([
      false,
      false,
      false,
    ])
    expect(localStorage.getItem(KEY)).toBe(text)
  }
  // Here the envelope is sound and only the entries are broken, so they drop out singly and the
  // good audit entry stays. The last grant would run for 30 days and an hour.
  const damaged = [
    null,
    { ...own, mode: 'all' },
    { ...own, devices: [] },
    { ...own, expiresAt: own!.expiresAt + MONTH },
  ]
  localStorage.setItem(KEY, JSON.stringify({ ...state, grants: damaged, audit: [1, ...state.audit] }))
  expect([usable(), events()]).toEqual([null, ['granted']])
})

it('tells of changes here, in other windows and of links', () => {
  const told = vi.fn()
  const stop = subscribeTrustedAccess(told)
  grant()
  dispatchEvent(new StorageEvent('storage', { key: KEY }))
  dispatchEvent(new StorageEvent('storage', { key: null }))
  dispatchEvent(new StorageEvent('storage', { key: 'tremzor:link-pair-change', newValue: 'x' }))
  // One call for the grant and one for each storage event; a null key means that the whole storage
  // was cleared. Nothing is awaited before the count, so no promise callback can add to it.
  expect(told).toHaveBeenCalledTimes(4)
  stop()
})
