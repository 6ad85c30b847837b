import { expect, test, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { localStorageOnDisk, untilInDatabase } from '@/core/testing/killedBrowser'

const me = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'

async function openPage() {
  vi.resetModules()
  return {
    ...(await import('@/core/session/deletedHere')),
    ...(await import('@/core/session/hiddenChats')),
    ...(await import('@/core/decisionCopy')),
  }
}

test('a chat that was cleared and removed stays so after a crash', async () => {
  emptyDatabases()
  const first = await openPage()
  const browserDies = localStorageOnDisk()
  first.rememberDeleted(me, boris, [], { upTo: 5000 })
  first.hideChat(me, boris, { at: 5000 })
  await untilInDatabase('tremzor.deletedHere', '5000')
  await untilInDatabase('tremzor.noReturn', '5000')

  browserDies()
  const second = await openPage()
  expect(second.hiddenChatMarker(me, boris)).toBeUndefined()
  await second.decisionsRestored()
  expect([second.clearedUpTo(me, boris), second.hiddenChatMarker(me, boris)]).toEqual([5000, { at: 5000 }])
})

test('where local storage is full, a chat that was cleared and removed stays so, too', async () => {
  emptyDatabases()
  localStorage.clear()
  const full = vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  const first = await openPage()
  first.rememberDeleted(me, boris, [], { upTo: 5000 })
  first.hideChat(me, boris, { at: 5000 })
  await untilInDatabase('tremzor.deletedHere', '5000')
  await untilInDatabase('tremzor.noReturn', '5000')
  for (const isFull of [true, false]) {
    if (!isFull) full.mockRestore()
    const next = await openPage()
    await next.decisionsRestored()
    expect([next.clearedUpTo(me, boris), next.hiddenChatMarker(me, boris)]).toEqual([5000, { at: 5000 }])
  }
})

test('what a backup brought back comes from the archive too, but nothing that was deleted around it', async () => {
  localStorage.clear()
  const { deletedHere, forgetDeleted, rememberCleared, rememberDeleted } = await openPage()
  const chat = Array.from({ length: 1000 }, (_, n) => ({
    id: `m${n}`,
    from: boris,
    to: me,
    body: '',
    ts: 1_000_000_000 + n * 60_000,
    mine: false,
  }))
  const archived = chat.map((message) => ({ ...message, ts: message.ts + (message.ts % 7) * 1000 - 3000 }))
  const shown = () => {
    const isDeleted = deletedHere('archive', me, boris)
    return archived.filter((message) => !isDeleted(message)).map(({ id }) => Number(id.slice(1)))
  }
  const range = (from: number, to: number) => Array.from({ length: to - from }, (_, n) => from + n)

  rememberCleared(me, boris, chat.slice(0, 200)) // before the backup
  const backup = [...chat.slice(200, 300), ...chat.slice(301, 500)]
  rememberDeleted(me, boris, [chat[300]!])
  rememberCleared(me, boris, chat.slice(200, 900))
  expect(shown()).toEqual(range(900, 1000))
  forgetDeleted(me, boris, backup)
  expect(shown()).toEqual([...range(200, 300), ...range(301, 500), ...range(900, 1000)])

  rememberDeleted(me, boris, chat.slice(250, 500), { left: [...chat.slice(200, 250), ...chat.slice(900)] })
  expect(shown()).toEqual([...range(200, 250), ...range(900, 1000)])
  forgetDeleted(me, boris, backup.slice(0, 150))
  expect(shown()).toEqual([...range(200, 300), ...range(301, 351), ...range(900, 1000)])
})

test('of thousands that were deleted together none comes back, and what was left or is written later does', async () => {
  localStorage.clear()
  const { deletedHere, rememberDeleted } = await openPage()
  const chat = Array.from({ length: 5000 }, (_, n) => ({
    id: `m${n}`,
    from: n % 2 ? me : boris,
    to: n % 2 ? boris : me,
    body: '',
    ts: 1000 + Math.floor(n / 3) * 1000, // a room tells whole seconds
    mine: n % 2 === 1,
  }))
  const stays = new Set([chat[0]!, chat[1000]!, chat[1001]!, chat[4000]!])
  const gone = chat.filter((message) => !stays.has(message))
  rememberDeleted(me, boris, gone, { left: [...stays] })
  const later = { ...chat[0]!, id: 'later', ts: chat.at(-1)!.ts + 1 }
  const isDeleted = deletedHere('archive', me, boris)
  expect([...chat, later].filter((message) => !isDeleted(message))).toEqual([...stays, later])
  const earlier = chat.slice(1, 30).map((message) => ({ ...message, ts: message.ts - 5000 })) // as the archive dates them
  expect(earlier.every(isDeleted)).toBe(true)
  expect(localStorage.getItem(`tremzor.deletedHere.v1:${boris}:${me}`)!.length).toBeLessThan(20_000)
})

test('a closed text of a group stays away when it was sent twice, but not what a bot writes under the same id', async () => {
  localStorage.clear()
  const { deletedHere, rememberDeleted } = await openPage()
  const room = 'dacha@rooms.kavinta.test'
  const text = { from: room, to: room, body: '', ts: 1000, mine: false, mucNick: 'Боря', expectedSender: boris }
  const copy = (id: string, archiveId: string, more: object) => ({
    ...text,
    id,
    stanzaIds: [{ by: room, id: archiveId }],
    ...more,
  })
  const closed = { omemoError: true as const }
  const opened = { encrypted: true, expectedSender: undefined, authenticatedSender: boris }
  rememberDeleted(me, room, [copy('1', 'a1', closed), copy('2', 'a2', {})])
  const again = [copy('1', 'a3', closed), copy('1', 'a3', opened), copy('2', 'a4', {})]
  const strangers = copy('1', 'a5', { ...closed, expectedSender: 'vera@kavinta.test' })
  for (const way of ['archive', 'live'] as const)
    expect([...again, strangers].map(deletedHere(way, me, room))).toEqual([true, true, false, false])
})

test('who deletes the first text of a simple bot gets the next one under the same id, but no text that was sent twice', async () => {
  localStorage.clear()
  const { deletedHere, rememberDeleted } = await openPage()
  const copy = (id: string, archiveId: string, encrypted: boolean) => {
    const text = { from: boris, to: me, body: '', ts: 1000, mine: false }
    return { ...text, id, encrypted, stanzaIds: [{ by: me, id: archiveId }] }
  }
  const gone = [copy('1', 'a1', false), copy('sealed', 'a2', true)]
  rememberDeleted(me, boris, gone)
  const next = copy('1', 'a3', false)
  const copies = [...gone, next, copy('sealed', 'a4', true)]
  expect(copies.map(deletedHere('archive', me, boris))).toEqual([true, true, false, true])
})
