import fc from 'fast-check'
import { IDBObjectStore } from 'fake-indexeddb'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { tries } from '@/core/testing/tries'
import { testBrowser } from '@/crypto/testing/browser'
import type { Note, NotesVault } from '@/notes/store/vaultFormat'

const ACCOUNT = 'anna@tremzor.test'
const KEY = `tremzor.zozazud.v1:${ACCOUNT}`

let browser: ReturnType<typeof testBrowser>
beforeEach(() => {
  browser = testBrowser()
  vi.spyOn(Date, 'now').mockReturnValue(1000)
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

/** A window of the program: modules of its own on the stores that all windows share. */
async function newWindow() {
  vi.resetModules()
  const [store, saver, conflict] = await Promise.all([
    import('@/notes/store/vaultStore'),
    import('@/notes/store/noteSaver'),
    import('@/notes/store/resolveConflict'),
  ])
  return { ...store, ...saver, ...conflict }
}

async function writingWindow() {
  const page = await newWindow()
  const lease = await page.acquireVaultWriter(ACCOUNT)
  if (lease.status !== 'ready') throw new Error(lease.status)
  return { ...page, lease }
}

const note = (id: string, body = id, updated = 1): Note => ({ id, title: id, body, updated })
const vaultOf = (...notes: Note[]): NotesVault => ({ v: 1, notes, trash: [] })
const bodies = ({ notes }: NotesVault) => notes.map(({ body }) => body)
const stored = () => browser.local.get(KEY)

/** Local storage with room for so many characters. */
function leaveRoom(characters: number) {
  const setItem = localStorage.setItem.bind(localStorage)
  localStorage.setItem = (key: string, value: string) => {
    if (value.length > characters) throw new DOMException('full', 'QuotaExceededError')
    setItem(key, value)
  }
  return () => void (localStorage.setItem = setItem)
}

it('one window writes; the next one may once that has saved everything', async () => {
  const first = await writingWindow()
  const second = await newWindow()
  expect(await second.acquireVaultWriter(ACCOUNT)).toEqual({ status: 'busy' })
  expect(second.writeVault(ACCOUNT, vaultOf())).toBe('busy')

  new first.NoteSaver(ACCOUNT).schedule(vaultOf(note('a')))
  first.lease.release()
  expect(await second.acquireVaultWriter(ACCOUNT)).toEqual({ status: 'busy' })
  first.flushZozazudNow()
  await first.vaultsOnDisk()
  expect(await second.acquireVaultWriter(ACCOUNT)).toMatchObject({ status: 'ready' })
  expect(second.readVault(ACCOUNT)).toEqual(vaultOf(note('a')))
})

it.each([
  ['another version', '{"v":2,"notes":[],"trash":[]}', 'unsupported'],
  ['a key of the future', '{"v":1,"notes":[],"trash":[],"tags":[]}', 'unsupported'],
  [
    'a field of the future',
    '{"v":1,"notes":[{"id":"a","title":"","body":"","updated":1,"pin":1}],"trash":[]}',
    'unsupported',
  ],
  [
    'one id twice',
    '{"v":1,"notes":[{"id":"a","title":"","body":"","updated":1}],"trash":[{"id":"a","title":"","body":"","updated":1,"deletedAt":1}]}',
    'invalid',
  ],
  ['a text as version', '{"v":"1","notes":[],"trash":[]}', 'invalid'],
  ['half a text', '{"v":1,"notes":[', 'invalid'],
])('what this version cannot read is never overwritten: %s', async (_what, text, status) => {
  browser.local.set(KEY, text)
  const page = await writingWindow()
  expect(page.readVaultState(ACCOUNT)).toEqual({ status, vault: vaultOf() })
  expect(page.writeVault(ACCOUNT, vaultOf(note('a')))).toBe('error')
  expect(stored()).toBe(text)
})

it('hostile texts under the key are refused, never thrown', async () => {
  const page = await newWindow()
  const list = fc.array(fc.oneof(fc.jsonValue(), fc.record({ id: fc.string(), title: fc.string() })))
  const vault = fc.record({ v: fc.constantFrom(1, 2, '1'), notes: list, trash: list, database: fc.jsonValue() })
  fc.assert(
    fc.property(
      fc.oneof(
        fc.json(),
        vault.map((value) => JSON.stringify(value)),
      ),
      (text) => {
        browser.local.set(KEY, text)
        const { status, vault: read } = page.readVaultState(ACCOUNT)
        expect(['invalid', 'unsupported', 'unavailable', 'ok']).toContain(status)
        expect(read.notes).toEqual([])
      },
    ),
    tries(300),
  )
})

it('a title that cannot be kept does not hold back the text', async () => {
  const page = await writingWindow()
  const seen: string[] = []
  const saver = new page.NoteSaver(ACCOUNT, { beforeFlush: () => false, onStatus: (status) => seen.push(status) })
  saver.schedule(vaultOf(note('a', 'last words')))
  expect(saver.flush()).toBe('error')
  expect(stored()).toContain('last words')
  expect(seen).toEqual(['ok'])
})

it('whoever types without a pause is saved after five seconds', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  const page = await writingWindow()
  const saver = new page.NoteSaver(ACCOUNT)
  for (let key = 0; key < 18; key++) {
    saver.schedule(vaultOf(note('a', 'x'.repeat(key))))
    vi.advanceTimersByTime(300)
  }
  expect(stored()).toContain('xxx')
  vi.useRealTimers()
})

it('a conflict ends with both texts', async () => {
  const page = await writingWindow()
  page.writeVault(ACCOUNT, vaultOf(note('a', 'before', 1), note('b', 'before', 1)))
  const saver = new page.NoteSaver(ACCOUNT)
  saver.schedule(vaultOf(note('a', 'ours', 5), note('b', 'before', 1)))
  browser.local.set(KEY, JSON.stringify(vaultOf(note('a', 'theirs', 7), note('b', 'theirs', 7))))
  expect(saver.flush()).toBe('conflict')
  expect(await page.resolveConflict(ACCOUNT)).toBe('ok')
  const { notes } = page.readVault(ACCOUNT)
  expect(notes.map(({ title, body }) => [title, body])).toEqual([
    ['a', 'theirs'],
    ['b', 'theirs'],
    ['a (конфликт)', 'ours'],
  ])
  expect(page.hasPendingVault(ACCOUNT)).toBe(false)
})

const LONG = 'я'.repeat(600_000)

it('years of notes stand in the database, and survive the loss of local storage', async () => {
  const first = await writingWindow()
  const old = [note('a', LONG), note('b', LONG)]
  first.writeVault(ACCOUNT, vaultOf(...old))
  await first.vaultsOnDisk()
  first.writeVault(ACCOUNT, vaultOf(note('new'), ...old))
  expect(stored()!.length).toBeLessThan(1000)

  const reloaded = await newWindow()
  expect(reloaded.readVaultState(ACCOUNT).status).toBe('unavailable')
  await reloaded.openVault(ACCOUNT)
  expect(bodies(reloaded.readVault(ACCOUNT))).toEqual(expect.arrayContaining([LONG, LONG, 'new']))

  await first.vaultsOnDisk()
  browser.local.clear()
  const wiped = await newWindow()
  await wiped.openVault(ACCOUNT)
  expect(wiped.readVaultState(ACCOUNT)).toMatchObject({ status: 'ok', vault: { notes: [{ id: 'new' }, {}, {}] } })
})

it('whoever lost his notes with the database hears of it before he replaces his backup', async () => {
  const showToast = vi.fn()
  vi.doMock('@/core/notify/toast', () => ({ showToast }))
  const page = await writingWindow()
  const old = [note('a', LONG), note('b', LONG)]
  for (const vault of [vaultOf(...old), vaultOf(note('new'), ...old)]) {
    page.writeVault(ACCOUNT, vault)
    await page.vaultsOnDisk()
  }
  await (await newWindow()).openVault(ACCOUNT)
  expect(showToast).not.toHaveBeenCalled()
  emptyDatabases()
  const emptied = await newWindow()
  for (let times = 0; times < 2; times++) await emptied.openVault(ACCOUNT)
  expect(bodies(emptied.readVault(ACCOUNT))).toEqual(['new'])
  expect(showToast).toHaveBeenCalledOnce()
  vi.doUnmock('@/core/notify/toast')
})

it('what a closed page left in local storage alone is in the database once the next one may write', async () => {
  const page = await writingWindow()
  page.writeVault(ACCOUNT, vaultOf(note('a', 'before')))
  await page.vaultsOnDisk()
  const onDisk = stored()!
  const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('the page closes', 'AbortError')
  })
  page.writeVault(ACCOUNT, vaultOf(note('a', 'last words', 2)))
  await page.vaultsOnDisk()
  expect(page.isBeingSaved(ACCOUNT)).toBe(true)
  put.mockRestore()
  page.lease.release()

  const next = await writingWindow()
  expect(next.isBeingSaved(ACCOUNT)).toBe(true)
  await next.vaultsOnDisk()
  expect(next.isBeingSaved(ACCOUNT)).toBe(false)

  browser.local.set(KEY, onDisk) // the browser was killed
  const last = await newWindow()
  await last.openVault(ACCOUNT)
  expect(bodies(last.readVault(ACCOUNT))).toEqual(['last words'])
})

it('while another tab holds the database the notes open from local storage', async () => {
  const page = await writingWindow()
  page.writeVault(ACCOUNT, vaultOf(note('a')))
  await page.vaultsOnDisk()
  const next = await newWindow()
  const { notesDatabase } = await import('@/notes/store/noteRecords')
  const held = (await notesDatabase()).transaction(['records', 'state'], 'readwrite').objectStore('state')
  let isHeld = true
  const hold = async () => {
    while (isHeld) await held.get('')
  }
  void hold()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const opened = next.openVault(ACCOUNT)
  await vi.advanceTimersByTimeAsync(3000)
  await opened
  vi.useRealTimers()
  isHeld = false
  expect(bodies(next.readVault(ACCOUNT))).toEqual(['a'])
})

it('with local storage full a note is kept all the same, and nobody else writes before it is', async () => {
  const page = await writingWindow()
  page.writeVault(ACCOUNT, vaultOf(note('a')))
  const former = stored()
  const next = await newWindow()
  const makeRoom = leaveRoom(50)
  expect(page.writeVault(ACCOUNT, vaultOf(note('a', 'edited', 2)))).toBe('ok')
  page.lease.release()
  expect(stored()).toBe(former)
  expect((await next.acquireVaultWriter(ACCOUNT)).status).toBe('busy')
  await page.vaultsOnDisk()
  expect((await next.acquireVaultWriter(ACCOUNT)).status).toBe('ready')
  expect(bodies(next.readVault(ACCOUNT))).toEqual(['edited'])
  makeRoom()
})

it('with the disk full too the notes wait, the tab asks before it closes, and they are saved once there is room', async () => {
  vi.stubGlobal('__WEB_SHELL__', true)
  const asks = () => !browser.page.dispatchEvent(new Event('beforeunload', { cancelable: true }))
  const page = await writingWindow()
  const seen: string[] = []
  const saver = new page.NoteSaver(ACCOUNT, { onStatus: (status) => seen.push(status) })
  const makeRoom = leaveRoom(50)
  const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  saver.schedule(vaultOf(note('a', 'kept')))
  expect(asks()).toBe(true)
  await page.vaultsOnDisk()
  expect(seen.at(-1)).toBe('quota')
  expect(page.hasPendingVault(ACCOUNT)).toBe(true)
  expect(asks()).toBe(true)
  await page.vaultsOnDisk()
  makeRoom()
  put.mockRestore()
  expect(asks()).toBe(false)
  expect(stored()).toContain('kept')
})

it('without a database local storage serves alone', async () => {
  vi.stubGlobal('indexedDB', undefined)
  const page = await writingWindow()
  expect(page.writeVault(ACCOUNT, vaultOf(note('a', LONG), note('b', LONG)))).toBe('ok')
  const reloaded = await newWindow()
  await reloaded.openVault(ACCOUNT)
  expect(reloaded.readVault(ACCOUNT).notes).toHaveLength(2)
})
