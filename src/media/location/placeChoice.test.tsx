import { beforeEach, expect, test, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { localStorageOnDisk, untilInDatabase } from '@/core/testing/killedBrowser'

const contact = (name: string) => ({ jid: `${name}@kavinta.test`, name, subscription: 'both' })
const boris = 'boris@kavinta.test'

/** A tab, or the program at its next start. */
async function opens(name: string) {
  vi.resetModules()
  const { useSession } = await import('@/core/session/sessionStore')
  const { decisionsRestored } = await import('@/core/decisionCopy')
  const choice = await import('@/media/location/placeChoice')
  const { formerContactHearers } = await import('@/core/ports')
  await decisionsRestored()
  useSession.getState().setOnline(`${name}@kavinta.test/here`)
  useSession.getState().setContacts([contact('boris'), contact('dora')])
  const state = () => {
    const { geoShare, geoSeenBy, geoDeny } = choice.usePlaceChoice.getState()
    return [geoShare, geoSeenBy, geoDeny]
  }
  const { setContacts, pruneRoster } = useSession.getState()
  formerContactHearers.join(choice.forgetViewers)
  return { ...choice, state, pruneRoster, addContact: (who: string) => setContacts([contact(who)]) }
}

/** The browser tells the other tabs. */
function told(change: () => void): void {
  change()
  for (const key of Object.keys(localStorage)) window.dispatchEvent(new StorageEvent('storage', { key }))
}

beforeEach(() => {
  localStorage.clear()
  emptyDatabases()
})

test('of two people in two tabs each decides alone, and two tabs of one person go together', async () => {
  const [anna, clara, sameAnna] = [await opens('anna'), await opens('clara'), await opens('anna')]
  const untouched = [false, undefined, []]
  told(() => anna.hidePlaceFrom([boris]))
  told(() => anna.showPlace())
  const shown = [true, ['dora@kavinta.test'], [boris]]
  expect([anna.state(), sameAnna.state(), clara.state()]).toEqual([shown, shown, untouched])
  told(() => clara.showPlaceTo(boris))
  told(() => clara.hidePlace())
  expect([(await opens('anna')).state(), (await opens('clara')).state()]).toEqual([shown, untouched])
})

test('whoever becomes a contact later is not ticked by switching off and on', async () => {
  const anna = await opens('anna')
  anna.hidePlaceFrom([boris])
  anna.showPlace()
  anna.addContact('thief')
  anna.hidePlace()
  anna.showPlace()
  expect(anna.state()).toEqual([true, ['dora@kavinta.test'], [boris]])
})

test('whom another device removed from the contacts while this one was off isn’t ticked any more', async () => {
  const anna = await opens('anna')
  anna.addContact('egor')
  anna.showPlace()
  const later = await opens('anna') // Egor isn't listed
  later.pruneRoster(['boris', 'dora'].map((name) => contact(name).jid))
  later.addContact('egor')
  expect(later.state()).toEqual([true, [boris, 'dora@kavinta.test'], []])
})

test('who hid himself stays hidden after a crash', async () => {
  const anna = await opens('anna')
  anna.showPlace()
  const browserDies = localStorageOnDisk()
  anna.hidePlace()
  await untilInDatabase('tremzor.place', 'false')
  browserDies()
  expect((await opens('anna')).state()[0]).toBe(false)
})
