import { expect, test, vi } from 'vitest'
import { scanCabinBookmarks } from '@/cabins/service/bookmarkedCabins'
import { fetchCircleCabinAccess, fetchCircleCabins, fetchPrivateCabins } from '@/cabins/service/serviceCabins'
import { useSession } from '@/core/session/sessionStore'
import { NS_STANZAS, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setDomain, setLocalJid, setXmpp } from '@/xmpp/client/sessionRuntime'

const me = 'anna@kavinta.test/desk'
const host = 'groups.kavinta.test'
const GC = 'urn:tremzor:group-cabins:1'
const id = (n: number) => `00000000-0000-4000-8000-${String(n).padStart(12, '0')}`
const own = (n: number) => xml('cabin', { jid: `music-${id(n)}@${host}` })
const circle = (n: number, name?: string) => xml('cabin', { jid: `music-circle-${id(n)}@${host}`, name })

type Answer = ReturnType<typeof xml> | string | undefined

/** Signs in at a server that answers with these elements, or with the error of that name. */
function serverAnswers(answer: (question: ReturnType<typeof xml>) => Answer, from = host): void {
  const listeners = new Set<(stanza: unknown) => void>()
  setXmpp({
    on: (_event: string, listener: () => void) => listeners.add(listener),
    removeListener: (_event: string, listener: () => void) => listeners.delete(listener),
    async send(iq: ReturnType<typeof xml>) {
      const child = answer(iq.getChildElements()[0]!)
      const isError = typeof child === 'string'
      const error = isError ? xml('error', {}, xml(child, { xmlns: NS_STANZAS })) : child
      const attributes = { id: iq.attrs.id, from: iq.attrs.to && from, to: me, type: isError ? 'error' : 'result' }
      queueMicrotask(() => listeners.forEach((listen) => listen(xml('iq', attributes, error))))
    },
  } as unknown as XmppClient)
  setLocalJid(me)
  setDomain('kavinta.test')
  useSession.getState().setOnline(me)
}

const list = (name: string, ...entries: ReturnType<typeof xml>[]) => xml(name, { xmlns: GC }, ...entries)
const many = (count: number) => Array.from({ length: count }, (_, n) => own(n))

test.each([
  ['those of several years', list('private-cabins', ...many(1000)), 1000],
  ['the same one twice', list('private-cabins', own(1), own(1)), 'Список приватных кают недоступен'],
  ['capitals', list('private-cabins', own(1), xml('cabin', { jid: `music-${id(2)}@${host}`.toUpperCase() })), 'Список'],
  ['a circle among them', list('private-cabins', circle(1, 'Экипаж')), 'Список приватных кают недоступен'],
  ['no list', undefined, 'Список приватных кают недоступен'],
  ['a service without lists', 'service-unavailable', null],
  ['a refusal', 'forbidden', 'Сервер не передал данные кают'],
])('hostile lists of own cabins are taken whole or not at all: %s', async (_what, answer, expected) => {
  serverAnswers(() => answer)
  const taken = fetchPrivateCabins().then((cabins) => cabins && cabins.size)
  if (typeof expected === 'string') await expect(taken).rejects.toThrow(expected)
  else expect(await taken).toBe(expected)
})

test.each([
  ['Экипаж', true],
  ['я'.repeat(1024), true],
  ['я'.repeat(1025), false],
  ['  ', false],
  ['Эки\tпаж', false],
  [undefined, false],
])('hostile names of circles refuse the list: %s', async (name, isTaken) => {
  serverAnswers(() => list('cabins', circle(1, 'Семья'), circle(2, name)))
  const taken = fetchCircleCabins().then((cabins) => cabins?.size)
  if (isTaken) expect(await taken).toBe(2)
  else await expect(taken).rejects.toThrow('Список кают кругов недоступен')
})

test('the people of a circle are of this space, and the account is among them', async () => {
  const room = `music-circle-${id(1)}@${host}`
  const answerWith = (...jids: string[]) =>
    serverAnswers(() => xml('access', { xmlns: GC, room }, ...jids.map((jid) => xml('member', { jid }))))
  answerWith('anna@kavinta.test', 'boris@kavinta.test')
  expect((await fetchCircleCabinAccess(room)).size).toBe(2)
  answerWith('boris@kavinta.test')
  await expect(fetchCircleCabinAccess(room)).rejects.toThrow('Нет доступа к каюте круга')
  answerWith('anna@kavinta.test', 'boris@elsewhere.test')
  await expect(fetchCircleCabinAccess(room)).rejects.toThrow('Список участников круга недоступен')
})

test('an answer from somebody else is none', async () => {
  vi.useFakeTimers()
  serverAnswers(() => list('private-cabins', own(1)), 'groups.elsewhere.test')
  const asked = expect(fetchPrivateCabins()).rejects.toThrow('Сервер не ответил на обновление списка')
  await vi.advanceTimersByTimeAsync(8000)
  await asked
  vi.useRealTimers()
})

const bookmarks = (count: number, jid = (n: number) => `music-${n}@${host}`) =>
  xml(
    'query',
    { xmlns: 'jabber:iq:private' },
    xml(
      'storage',
      { xmlns: 'storage:bookmarks' },
      ...Array.from({ length: count }, (_, n) => xml('conference', { jid: jid(n), name: ` ${n} ` })),
    ),
  )

test.each([
  ['one store is enough', bookmarks(3), 'service-unavailable', 3, false],
  ['both are empty', 'item-not-found', 'item-not-found', 0, false],
  ['one fails', bookmarks(3), 'internal-server-error', 3, true],
  ['those of several years', bookmarks(1000), 'item-not-found', 1000, false],
  ['more entries than may be', bookmarks(2001, (n) => `room-${n}@${host}`), 'item-not-found', 0, true],
  [
    'addresses that are none',
    bookmarks(4, (n) => `Music-1@${host}${['', '/a', ' ', '.test'][n]}`),
    'item-not-found',
    1,
    false,
  ],
])('cabins in bookmarks: %s', async (_what, stored, published, count, incomplete) => {
  serverAnswers(({ name }) => (name === 'query' ? stored : published))
  const found = await scanCabinBookmarks()
  expect([found.rows.length, found.incomplete]).toEqual([count, incomplete])
})
