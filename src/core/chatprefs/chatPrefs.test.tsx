import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { localStorageOnDisk, untilInDatabase } from '@/core/testing/killedBrowser'
import type { Chat } from '@/core/session/contact'

const KEY = 'tremzorchat-chat-prefs'
const NOW = Date.UTC(2025, 0, 31, 10)
const HOUR = 3_600_000

/** The preferences as they are after a start of the program. */
async function startedPrefs() {
  vi.resetModules()
  const { useChatPrefs } = await import('@/core/chatprefs/chatPrefs')
  return useChatPrefs.getState
}
const stored = () => JSON.parse(localStorage.getItem(KEY)!) as { state: Record<string, unknown> }

/** A storage with room for so many characters a record; answers the writes that it took. */
function smallStorage(room: number) {
  const items = new Map<string, string>()
  const written: string[] = []
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => items.get(key) ?? null,
    setItem(key: string, value: string) {
      if (value.length > room) throw new DOMException('full', 'QuotaExceededError')
      items.set(key, value)
      written.push(value)
    },
  })
  return written
}

const chat = (jid: string, fields: Partial<Chat> = {}): Chat => ({ jid, name: jid.split('@')[0]!, ...fields })
const room = (jid: string, fields: Partial<Chat> = {}) => chat(jid, { kind: 'group', ...fields })

beforeEach(() => {
  vi.useFakeTimers({ now: NOW })
  localStorage.clear()
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

test('order: oneself, pins from the newest on, rooms pinned by default, then activity, unread and name', async () => {
  const prefs = await startedPrefs()
  const me = 'me@a.test'
  const contacts = [
    chat('ёж@a.test', { lastTs: 5 }),
    chat('яна@a.test', { lastTs: 5 }),
    chat('егор@a.test', { lastTs: 5 }),
    chat('busy@a.test', { lastTs: 5, unread: 1 }),
    chat('touched@a.test', { lastTs: 1 }),
    room('default@groups.test', { lastTs: 99 }),
    room('unpinned@groups.test', { lastTs: 3 }),
    chat('early@a.test'),
    chat('late@a.test'),
    chat(me),
  ]
  prefs().setReadState('touched@a.test', { lastTs: 6 })
  prefs().setReadState('touched@a.test', { lastTs: 2 })
  prefs().togglePin('unpinned@groups.test', 'group')
  prefs().togglePin('early@a.test', undefined)
  vi.advanceTimersByTime(1)
  prefs().togglePin('late@a.test', 'chat')
  const names = prefs()
    .sortContacts(contacts, `${me}/pc`)
    .map((contact) => contact.name)
  expect(names).toEqual(['me', 'late', 'early', 'default', 'touched', 'busy', 'егор', 'ёж', 'яна', 'unpinned'])
})

test('the views: archive, roster group, folder, and what is searched', async () => {
  const prefs = await startedPrefs()
  const contacts = [
    chat('olga@a.test', { circles: ['Семья'] }),
    chat('petr@a.test'),
    chat('old@a.test', { circles: ['Семья'] }),
  ]
  prefs().setArchived('old@a.test', true)
  prefs().setNickname('Petr@a.test/pc', ' Пётр Ильич ')
  const id = prefs().createFolder(' ')
  prefs().toggleInFolder(id, 'Old@a.test/x')
  prefs().toggleInFolder(id, 'petr@a.test')
  const names = (...args: [Parameters<ReturnType<typeof prefs>['filterContacts']>[1], string?]) =>
    prefs()
      .filterContacts(contacts, args[0], { q: args[1] })
      .map((contact) => contact.name)
  expect(names({ type: 'all' })).toEqual(['olga', 'petr'])
  expect(names({ type: 'archive' })).toEqual(['old'])
  expect(names({ type: 'circle', circle: 'Семья' })).toEqual(['olga'])
  expect(names({ type: 'circle', circle: '' })).toEqual(['petr'])
  expect(names({ type: 'folder', folderId: id })).toEqual(['petr'])
  expect(names({ type: 'folder', folderId: 'gone' })).toEqual([])
  expect(names({ type: 'all' }, ' ИЛЬИЧ')).toEqual(['petr'])
  expect(prefs().folders).toMatchObject([{ name: 'Папка', order: 1, jids: ['old@a.test', 'petr@a.test'] }])
})

test('whoever is called exactly as one typed comes first, whoever wrote last', async () => {
  const prefs = await startedPrefs()
  const contacts = ['Коля', 'Оля юбилей', 'Ольга', 'Оля'].map((name, at) =>
    chat(`${at}@a.test`, { name, lastTs: 9 - at }),
  )
  const found = (q: string) =>
    prefs()
      .filterContacts(contacts, { type: 'all' }, { q })
      .map(({ name }) => name)
  expect(found('оля')).toEqual(['Оля', 'Оля юбилей', 'Коля'])
  expect(found('ol')).toEqual(['Оля юбилей', 'Ольга', 'Оля', 'Коля'])
})

test.each([
  ['a name of its own', room('room-1a@g.test', { name: 'Моя семья' }), 'Моя семья'],
  [
    'three members',
    room('Room-1A@g.test', {
      name: 'room-1a',
      mucMembers: ['me', 'olga', 'petr', 'olga', 'ivan'].map((nick) => ({
        jid: `${nick}@a.test`,
        nick,
        affiliation: '',
      })),
    }),
    'Оля, petr и ещё 1',
  ],
  ['occupants only', room('k3v9x2m7@g.test', { name: '', mucNick: 'я', mucOccupants: ['я', 'b', 'c'] }), 'b, c'],
  ['nobody', room('k3v9x2m7@g.test', { name: '' }), 'k3v9x2m7'],
  ['a person', chat('room-1a@g.test'), 'room-1a'],
  ['oneself', chat('me@a.test'), 'Избранное'],
])('the name of a chat with %s', async (_, contact, name) => {
  const prefs = await startedPrefs()
  prefs().setNickname('olga@a.test', 'Оля')
  expect(prefs().displayName(contact, 'me@a.test/pc')).toBe(name)
})

test('muting lasts as long as asked, and 0 means for ever', async () => {
  const prefs = await startedPrefs()
  const mutedAfter = (until: number | undefined, ms: number) => {
    prefs().setMute('a@a.test', until)
    vi.setSystemTime(NOW + ms)
    return prefs().isMuted('a@a.test')
  }
  expect(mutedAfter(NOW + HOUR, HOUR - 1)).toBe(true)
  expect(mutedAfter(NOW + HOUR, HOUR)).toBe(false)
  expect(mutedAfter(0, 1000 * HOUR)).toBe(true)
  expect(mutedAfter(undefined, 0)).toBe(false)
})

test('read times only grow, the id and the count are taken as they come', async () => {
  const prefs = await startedPrefs()
  prefs().setReadState('a@a.test', { unread: 3, readUpToId: 'm2', readUpToTs: 20, peerReadUpToTs: 20 })
  prefs().setReadState('a@a.test', { unread: 0, readUpToId: 'm1', readUpToTs: 10, peerReadUpToTs: NaN })
  expect(prefs().get('A@a.test/pc')).toEqual({ unread: 0, readUpToId: 'm1', readUpToTs: 20, peerReadUpToTs: 20 })
})

test('times that a fast clock or a forged date put into the future come down to the present', async () => {
  const prefs = await startedPrefs()
  prefs().setReadState('a@a.test', { readUpToTs: NOW + HOUR, unread: 1 })
  prefs().setReadState('a@a.test', { lastTs: NOW + 2 * HOUR })
  prefs().setReadState('b@a.test', { lastTs: NOW + 50_000 })
  const untouched = prefs().get('b@a.test')
  prefs().endFuture(NOW)
  expect(prefs().get('a@a.test')).toEqual({ readUpToTs: NOW, lastTs: NOW, unread: 1 })
  expect(prefs().get('b@a.test')).toBe(untouched)
})

test('a burst of changes is written twice, and leaving the page writes what waits', async () => {
  const written = smallStorage(Infinity)
  const prefs = await startedPrefs()
  for (let ts = 1; ts <= 50; ts++) prefs().setReadState('a@a.test', { lastTs: ts })
  expect(written).toHaveLength(1)
  vi.advanceTimersByTime(200)
  expect(written).toHaveLength(2)
  prefs().setReadState('a@a.test', { lastTs: 51 })
  window.dispatchEvent(new Event('pagehide'))
  expect(stored().state).toEqual({ byJid: { 'a@a.test': { lastTs: 51 } }, folders: [], vpnBannerHideUntil: null })
})

test('stored chats and folders are mended, a record of another version is left alone', async () => {
  const folders = [
    { id: 1, name: '', jids: ['A@a.test/x', 5, ''] },
    { id: 'x' },
    null,
    { id: 'b', name: 'Б', order: 9 },
  ]
  const byJid = { 'a@a.test': null, 'b@a.test': 5, 'c@a.test': { unread: 1, readUpToTs: { toString: 0 }, nickname: 5 } }
  localStorage.setItem(KEY, JSON.stringify({ state: { byJid, folders, vpnBannerHideUntil: 0 }, version: 0 }))
  const prefs = await startedPrefs()
  prefs().endFuture(NOW)
  expect(prefs().byJid).toEqual({ 'c@a.test': { unread: 1 } })
  expect(prefs().folders).toEqual([
    { id: '1', name: 'Папка', jids: ['a@a.test'], order: 1 },
    { id: 'b', name: 'Б', jids: [], order: 9 },
  ])
  expect(prefs().vpnBannerVisible()).toBe(false)
  localStorage.setItem(KEY, JSON.stringify({ state: { folders }, version: 1 }))
  expect((await startedPrefs())().folders).toEqual([])
})

test('what was decided in another tab is taken over, not undone', async () => {
  const prefs = await startedPrefs()
  prefs().setNickname('boris@a.test', 'Борис')
  prefs().setReadState('boris@a.test', { unread: 2 })
  vi.runAllTimers()
  const oldValue = localStorage.getItem(KEY)
  const { state } = stored()
  const byJid = { 'boris@a.test': { pinned: true, unread: 5 }, 'vera@a.test': { muteUntil: -1 } }
  const folders = [{ id: 'f', name: 'Дом', jids: [], order: 1 }]
  const newValue = JSON.stringify({ state: { ...state, byJid, folders }, version: 0 })
  window.dispatchEvent(new StorageEvent('storage', { key: KEY, oldValue, newValue }))
  prefs().setReadState('vera@a.test', { lastTs: 5 })
  expect(stored().state).toMatchObject({
    byJid: { 'boris@a.test': { pinned: true, unread: 2 }, 'vera@a.test': { muteUntil: -1, lastTs: 5 } },
    folders,
  })
  expect(prefs().get('boris@a.test').nickname).toBeUndefined()
})

test('a friend of two people here: what one has read is still unread for the other, and the rest is of the device', async () => {
  const prefs = await startedPrefs()
  prefs().readAs('anna@a.test')
  prefs().setReadState('boris@a.test', { unread: 0, readUpToTs: NOW })
  prefs().setMute('boris@a.test', -1)
  prefs().readAs('clara@a.test')
  expect(prefs().get('boris@a.test')).toEqual({ muteUntil: -1 })
  prefs().setReadState('boris@a.test', { unread: 2, readUpToTs: 5 })
  vi.advanceTimersByTime(200)

  const later = await startedPrefs()
  later().readAs('clara@a.test')
  expect(later().get('boris@a.test')).toMatchObject({ unread: 2, readUpToTs: 5 })
  later().readAs('anna@a.test')
  expect(later().get('boris@a.test')).toEqual({ unread: 0, readUpToTs: NOW, muteUntil: -1 })
})

test('two people at once: after a reload each finds the chats as far read as he has read them', async () => {
  const hers = await startedPrefs()
  hers().readAs('anna@a.test')
  vi.runAllTimers()
  const record = (reader: string) => JSON.stringify({ state: { ...stored().state, reader, byJid: {} }, version: 0 })
  const [oldValue, newValue] = [localStorage.getItem(KEY), record('gleb@a.test')]
  window.dispatchEvent(new StorageEvent('storage', { key: KEY, oldValue, newValue }))
  hers().setReadState('boris@a.test', { unread: 0, readUpToTs: NOW })
  vi.runAllTimers()
  localStorage.setItem(KEY, newValue)

  const reloaded = await startedPrefs()
  reloaded().readAs('anna@a.test')
  expect(reloaded().get('boris@a.test')).toEqual({ unread: 0, readUpToTs: NOW })
})

test('a full storage stops nothing that happens in a chat, and gets it once there is room', async () => {
  const written = smallStorage(0)
  const prefs = await startedPrefs()
  prefs().readAs('anna@a.test')
  prefs().setReadState('a@a.test', { peerReadUpToTs: 5 })
  vi.advanceTimersByTime(200)
  prefs().patch('room@a.test', { lasting: true })
  smallStorage(1000)
  vi.advanceTimersByTime(200)
  prefs().setReadState('a@a.test', { lastTs: 6 })
  vi.advanceTimersByTime(200)
  const byJid = { 'a@a.test': { peerReadUpToTs: 5, lastTs: 6 }, 'room@a.test': { lasting: true } }
  expect([written, stored().state]).toMatchObject([[], { reader: 'anna@a.test', byJid }])
})

test.each(['died', 'is full'])(
  'a muted chat rings neither where the browser %s nor at the next start',
  async (fate) => {
    vi.useRealTimers()
    emptyDatabases()
    const prefs = await startedPrefs()
    prefs().setMute('vera@a.test', -1)
    prefs().setReadState('boris@a.test', { lastTs: 5 })
    window.dispatchEvent(new Event('pagehide'))
    const browserDies = localStorageOnDisk()
    const full = vi.spyOn(localStorage, 'setItem')
    if (fate === 'is full')
      full.mockImplementation(() => {
        throw new DOMException('full', 'QuotaExceededError')
      })
    prefs().setMute('boris@a.test', -1)
    prefs().setMute('vera@a.test')
    prefs().addToFolder(prefs().createFolder('Дом'), 'boris@a.test')
    window.dispatchEvent(new Event('pagehide'))
    await untilInDatabase(KEY, '"jids":["boris@a.test"]')
    full.mockRestore()

    browserDies()
    const later = await startedPrefs()
    expect(later().isMuted('vera@a.test')).toBe(true)
    const { decisionsRestored } = await import('@/core/decisionCopy')
    await decisionsRestored()
    expect(['boris@a.test', 'vera@a.test'].map(later().isMuted)).toEqual([true, false])
    expect(later().folders).toMatchObject([{ name: 'Дом', jids: ['boris@a.test'] }])
    expect(later().get('boris@a.test').lastTs).toBe(5)
  },
)
