import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { localStorageOnDisk, untilInDatabase } from '@/core/testing/killedBrowser'

const ME = 'anna@kavinta.test'
const ROOM = 'yard@conference.kavinta.test'
const boris = 'boris@kavinta.test'

/** Loads the program anew, with what the browser's stores have. */
async function openPage() {
  vi.resetModules()
  const trust = await import('@/crypto/trust/deviceTrust')
  const rooms = await import('@/crypto/trust/roomRecipients')
  const { decisionsRestored } = await import('@/core/decisionCopy')
  ;(await import('@/core/tabChannel')).openTabChannel()
  return { ...trust, ...rooms, restored: decisionsRestored }
}

beforeEach(() => {
  localStorage.clear()
  emptyDatabases()
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('what was decided in the last minute outlives a killed browser', async () => {
  const first = await openPage()
  first.setDeviceTrust(boris, 7, 'blind')
  first.saveRoomRecipients(ME, ROOM, [boris, 'vera@kavinta.test'])
  const browserDies = localStorageOnDisk()
  first.setDeviceTrust(boris, 7, 'untrusted')
  first.saveRoomRecipients(ME, ROOM, [boris])
  await untilInDatabase('tremzor.omemo.deviceTrust', 'untrusted')
  await untilInDatabase('tremzor.omemo.roomRecipients', `["${boris}"]`.replaceAll('"', '\\"'))

  browserDies()
  const second = await openPage()
  expect(second.canEncryptToDevice(boris, 7)).toBe(true)
  second.seedDeviceBaseline(boris, [7]) // the server tells a device list before the keys are there
  await second.restored()
  expect(second.canEncryptToDevice(boris, 7)).toBe(false)
  expect(second.loadRoomRecipients(ME, ROOM)).toEqual([boris])

  second.setDeviceTrust(boris, 8, 'untrusted')
  // A version without second copies decides too, and its word is the newest.
  const [list] = Object.entries<string>(localStorage).find(([, text]) => text === `["${boris}"]`)!
  localStorage.setItem(list, '[]')
  const third = await openPage()
  await third.restored()
  expect(third.loadRoomRecipients(ME, ROOM)).toEqual([])
  expect(third.canEncryptToDevice(boris, 7)).toBe(false)
  expect(third.canEncryptToDevice(boris, 8)).toBe(false)
})

test('the desktop shell learns of a decision at once: its copy counts after a crash', async () => {
  const saved = vi.fn()
  vi.stubGlobal('tremzorchat', { profileLoad: vi.fn(), profileSaveSettings: saved })
  const { setDeviceTrust } = await openPage()
  setDeviceTrust(boris, 7, 'untrusted')
  expect(JSON.stringify(saved.mock.lastCall)).toContain(`"${boris}:7":"untrusted"`)
})

test('with a full storage the decision of one tab holds in the other, and outlives what that one decides', async () => {
  const [first, second] = [await openPage(), await openPage()]
  await Promise.all([first.restored(), second.restored()])
  first.saveRoomRecipients(ME, ROOM, [boris])
  const full = vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
    throw new Error('full')
  })
  onTestFinished(() => full.mockRestore())
  first.saveRoomRecipients(ME, ROOM, [])
  await vi.waitFor(() => expect(second.loadRoomRecipients(ME, ROOM)).toEqual([]))
  second.saveRoomRecipients(ME, 'club@conference.kavinta.test', [boris])
  await untilInDatabase('tremzor.omemo.roomRecipients', 'club@')
  const third = await openPage()
  await third.restored()
  expect(third.loadRoomRecipients(ME, ROOM)).toEqual([])
})

test('newer settings stand, and so do those of a database that never answers', async () => {
  const first = await openPage()
  first.setDeviceTrust(boris, 7, 'blind')
  await untilInDatabase('tremzor.omemo.deviceTrust', 'blind')
  const database = indexedDB
  vi.stubGlobal('indexedDB', undefined)
  const second = await openPage()
  second.setDeviceTrust(boris, 7, 'untrusted')
  await second.restored()

  vi.stubGlobal('indexedDB', database)
  const third = await openPage()
  await third.restored()
  expect(third.canEncryptToDevice(boris, 7)).toBe(false)

  vi.stubGlobal('indexedDB', { open: () => ({}) })
  const fourth = await openPage()
  vi.useFakeTimers()
  const restored = fourth.restored()
  await vi.advanceTimersByTimeAsync(30_000)
  await restored
  expect(fourth.canEncryptToDevice(boris, 7)).toBe(false)
})
