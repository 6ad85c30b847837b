import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'
import { loadBookmarksAndJoin, removeBookmark } from '@/xmpp/rooms/bookmarks'

const room = 'дача@groups.kavinta.test'
const silence = () => Promise.reject(new Error('timeout'))
const refusal = () => Promise.reject(Object.assign(new Error('no'), { condition: 'feature-not-implemented' }))
const nothing = () => Promise.resolve(xml('iq'))
const absence = () => useSession.getState().contacts[0]?.mucAbsence

let server = nothing
const client = { iqCaller: { request: () => server() }, on() {}, removeListener() {} } as unknown as XmppClient

beforeEach(() => {
  vi.useFakeTimers()
  setXmpp(client)
  useSession.getState().setOnline('anna@kavinta.test/1')
  useSession.getState().setContacts([{ jid: room, name: 'Дача', kind: 'group' }])
})
afterEach(() => {
  setXmpp(null)
  useSession.getState().reset()
  vi.useRealTimers()
})

test.each([
  ['tells none', nothing],
  ['keeps none', refusal],
])('a listed group that nobody enters says so once the server %s, however late it answers', async (_, answer) => {
  server = silence
  await loadBookmarksAndJoin()
  expect(absence()).toBeUndefined()
  server = answer
  await vi.advanceTimersByTimeAsync(30_000)
  expect(absence()).toBe('gone')
})

test('only a server that does not answer keeps a bookmark from being removed', async () => {
  server = refusal
  await removeBookmark(room)
  server = silence
  await expect(removeBookmark(room)).rejects.toThrow('timeout')
})
