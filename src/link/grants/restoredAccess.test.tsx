/*
 * Checks that closing an access lasts when storage misbehaves: once when the page is loaded again
 * after a crash, once when local storage takes no longer texts. Both tests open the page through
 * one helper, grant Anna access and enable a password, then take both back and ask again whether
 * either still opens.
 */
import { expect, test, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { localStorageOnDisk, untilInDatabase } from '@/core/testing/killedBrowser'

const me = 'boris@kavinta.test'
const anna = 'anna@kavinta.test'
/**
 * Sixty-four hex digits, the form that isGrantedDevice demands of a fingerprint.
 */
const pair = { id: 222222222, fingerprint: 'a'.repeat(64) }

/** Loads the program anew, with what the browser's stores have. */
async function openPage() {
  // Without the reset the imports below would return the modules already loaded, with their memory
  // of the first page, and the second page would prove nothing.
  vi.resetModules()
  const { cacheLinkPair } = await import('@/link/pairing/pairCache')
  const { linkPairScope } = await import('@/link/pairing/pairScope')
  const { engine } = await import('@/link/engine')
  const enrollment = await import('@/link/device/enrollment')
  const grants = await import('@/link/grants/trustedGrants')
  const number = enrollment.enrolledLinkId(me)!
  const meetAnna = () => cacheLinkPair(linkPairScope(me, number, anna)!, { ...pair, peerId: String(pair.id) })
  meetAnna()
  return {
    ...grants,
    ...enrollment,
    number,
    /** What frames wait for. */
    ready: () => engine.loadLinkPairs(me, number).then(meetAnna),
    // Asks with the very device that was paired, so a refusal comes from the grant or the stores
    // and not from a wrong fingerprint.
    mayEnter: () => grants.findUsableGrant(me, number, anna, pair) !== null,
    passwordOpens: () => enrollment.enrolledPasswordEnabled(me, false),
  }
}

test('an access that was taken back, and a password that was switched off, open nothing after a crash', async () => {
  emptyDatabases()
  const first = await openPage()
  await first.ready()
  const monitor = { sourceId: 'screen:1:0', displayId: '1', sourceName: 'Монитор 1' }
  const expiresAt = Date.now() + 3_600_000
  first.grantTrustedAccess(me, first.number, { peer: anna, mode: 'control', expiresAt, ...monitor })
  first.writeEnrollment(me, { id: first.number, hash: 'former', allowPassword: true })
  expect([first.mayEnter(), first.passwordOpens()]).toEqual([true, true])
  const browserDies = localStorageOnDisk()
  first.revokeTrustedAccess(me, first.number, anna)
  first.enableEnrolledPassword(me, false)
  // Both decisions have to reach the database before the crash, or the second page would have
  // nothing that speaks against the old grant.
  await untilInDatabase('tremzor.link.trusted', 'revoked')
  // String.raw keeps the backslash: the text sought has an escaped quote, as JSON has when it is
  // held inside another JSON string.
  await untilInDatabase('tremzor.link.enrollments', String.raw`allowPassword\":false`)

  browserDies()
  const second = await openPage()
  expect(second.number).toBe(first.number)
  // findUsableGrant refuses as long as copy.isNewest() isn't truthy, so the page starts closed and
  // not with what local storage says.
  expect(second.mayEnter()).toBe(false) // nobody knows yet
  await second.ready()
  expect([second.mayEnter(), second.passwordOpens()]).toEqual([false, false])
  expect(second.getGrantAudit(me, second.number)[0]).toMatchObject({ event: 'revoked' })
})

test('a full storage keeps no door open that its owner closes', async () => {
  emptyDatabases()
  localStorage.clear()
  const page = await openPage()
  await page.ready()
  const monitor = { sourceId: 'screen:1:0', displayId: '1', sourceName: 'Монитор 1' }
  const expiresAt = Date.now() + 3_600_000
  for (const mode of ['view', 'control'] as const)
    page.grantTrustedAccess(me, page.number, { peer: anna, mode, expiresAt, ...monitor })
  page.writeEnrollment(me, { id: page.number, hash: 'hash', sealed: 'sealed', allowPassword: true })
  // Bound before the spy takes its place, otherwise the mock would call itself.
  const write = localStorage.setItem.bind(localStorage)
  vi.spyOn(localStorage, 'setItem').mockImplementation((key, text) => {
    // Only growth fails. Taking back a grant removes its long entry and adds a shorter one to the
    // audit, so that text still fits.
    if (text.length > (localStorage.getItem(key) ?? '').length) throw new DOMException('full', 'QuotaExceededError')
    write(key, text)
  })
  expect([page.mayEnter(), page.passwordOpens()]).toEqual([true, true])
  expect(page.revokeTrustedAccess(me, page.number, anna)).toBe(true)
  expect(page.enableEnrolledPassword(me, false)).toBe(true)
  expect([page.mayEnter(), page.passwordOpens()]).toEqual([false, false])
})
