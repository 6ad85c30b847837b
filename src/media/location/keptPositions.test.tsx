import { expect, test, vi } from 'vitest'

const ANNA = 'anna@kavinta.test/phone'
const BORIS = 'boris@kavinta.test'

/** A page of its own in the same tab. */
async function load(account: string) {
  vi.resetModules()
  const { keepLastPlaces } = await import('@/media/location/keptPositions')
  const { putDomvaraPosition, useDomvaraPositions } = await import('@/media/location/peoplePositions')
  const { useSession } = await import('@/core/session/sessionStore')
  keepLastPlaces()
  useSession.getState().setOnline(account)
  const put = (key: string, more: { mine?: boolean; room?: string }) => {
    const pin = { nick: key, name: key, lat: 1, lon: 2, icon: 'cat', mine: false, sharing: true, ts: 5 }
    putDomvaraPosition({ ...pin, key, jid: key, ...more })
  }
  return { put, places: () => useDomvaraPositions.getState().map(({ key, ts }) => [key, ts]) }
}

test('where a friend was last is known after the page has loaded anew, and only to whom he showed it', async () => {
  const before = await load(ANNA)
  before.put(BORIS, {})
  before.put('anna@kavinta.test', { mine: true })
  before.put('music-1@groups.kavinta.test/Клара', { room: 'music-1@groups.kavinta.test' })
  const after = await load(ANNA)
  expect(after.places()).toEqual([[BORIS, 5]])
  expect((await load('clara@kavinta.test/phone')).places()).toEqual([])
})
