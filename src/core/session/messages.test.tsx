import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { findChatMessage, type ChatMessage } from '@/core/session/chatMessage'
import { reactionsOf } from '@/core/session/reactions'
import { useSession } from '@/core/session/sessionStore'

const me = 'ivan@a.test'
const olga = 'olga@a.test'
const petr = 'petr@a.test'
const room = 'room@groups.test'
const session = () => useSession.getState()
const find = (id: string, peer = olga) => findChatMessage(session().messages, me, peer, id)
const list = (peer = olga) => session().messages[[me, peer].toSorted().join('|')] ?? []
const preview = (peer = olga) => session().contacts.find(({ jid }) => jid === peer)?.lastPreview

const theirs = (fields: Partial<ChatMessage>): ChatMessage => ({
  id: 'm1',
  from: olga,
  to: me,
  body: 'Привет',
  ts: 1000,
  mine: false,
  ...fields,
})
const own = (fields: Partial<ChatMessage>) => theirs({ from: me, to: olga, mine: true, ...fields })
const inRoom = (mucNick: string, fields: Partial<ChatMessage> = {}) =>
  theirs({ from: room, to: room, mucNick, ...fields })

beforeEach(() => {
  localStorage.clear()
  useChatPrefs.setState({ byJid: {} })
  session().reset()
  session().setOnline(`${me}/pc`)
})

test('a message that arrives live and from the archive is one message', () => {
  const stanzaIds = [{ by: me, id: 's1' }]
  expect(session().addMessage(theirs({}))).toBe(true)
  expect(session().addMessage(theirs({ fromArchive: true, stanzaIds }))).toBe(false)
  expect(session().addMessages(olga, [theirs({ fromArchive: true, stanzaIds })], 'archive')).toHaveLength(0)
  expect(list()).toMatchObject([theirs({ stanzaIds })])
  const before = session().messages
  session().addMessage(theirs({ fromArchive: true, stanzaIds }))
  expect(session().messages).toBe(before)
})

test('a private text in a group hides nothing that its writer tells all under the same id', () => {
  const said = inRoom('Ева', { id: 'e1', encrypted: false })
  session().addMessage({ ...said, to: me, body: 'Тебе' })
  session().addMessage({ ...said, body: 'Всем', stanzaIds: [{ by: room, id: 'a1' }] })
  expect(list(room).map(({ body }) => body)).toEqual(['Тебе', 'Всем'])
})

test('a private text in a group that an earlier version kept without its nick doesn’t come a second time', () => {
  const whisper = theirs({ from: room, stanzaIds: [{ by: me, id: 's1' }] })
  session().addMessage(whisper)
  expect(session().addMessages(room, [{ ...whisper, mucNick: 'Ева', fromArchive: true }], 'archive')).toHaveLength(0)
  expect(session().addMessage({ ...whisper, mucNick: 'Ева' })).toBe(false)
})

test('of two texts that were sent under one id, a deletion takes the one that is meant, and for good', () => {
  const text = (body: string, entry: string, ts: number) =>
    theirs({ id: '1', body, ts, stanzaIds: [{ by: me, id: entry }], fromArchive: true })
  const page = [text('Сервер упал', 's1', 1000), text('Сервер поднялся', 's2', 2000)]
  for (const message of page) session().addMessage(message)
  session().deleteMessageLocal(olga, find('s2')!)
  session().addMessages(olga, page, 'archive')
  expect(list().map(({ body }) => body)).toEqual(['Сервер упал'])
})

test('a second text with a used id is a text of its own, on every reading; one that was sent again is not', () => {
  const text = (body: string, entry: string, fields: Partial<ChatMessage> = {}) =>
    theirs({ id: '1', body, stanzaIds: [{ by: me, id: entry }], ...fields })
  const [down, up] = [text('Сервер упал', 's1'), text('Сервер поднялся', 's2', { ts: 2000 })]
  expect(session().addMessage(down)).toBe(true)
  expect(session().addMessage(up)).toBe(true)
  expect(session().addMessage(text('Сервер упал', 's3', { ts: 3000 }))).toBe(false)
  expect(session().addMessages(olga, [down, up], 'archive')).toHaveLength(0)
  expect(list().map(({ id, originId, body }) => [id, originId, body])).toEqual([
    ['1', undefined, 'Сервер упал'],
    ['s2', '1', 'Сервер поднялся'],
  ])

  session().applyMessageCorrection(olga, find('1')!, 'Сервер упал насовсем')
  expect(session().addMessage(text('Сервер упал', 's4'))).toBe(false)
  session().reset()
  session().setOnline(`${me}/pc`)
  expect(session().addMessages(olga, [down, up], 'archive')).toHaveLength(2)
})

const [vera, stranger] = ['vera@a.test', 'stranger@a.test']
const archivedAs = (id: string) => ({ stanzaIds: [{ by: room, id }], fromArchive: true as const })
const opened = (authenticatedSender: string) => ({ encrypted: true, authenticatedSender })
const veras = inRoom('Вера', { id: 'v', body: 'Ключ у соседа', ...opened(vera), ...archivedAs('a1') })
const edited = { edited: true as const }

test.each<[string, ChatMessage]>([
  ['edited', inRoom('Вера', { id: 'v', ...edited, ...opened(stranger), ...archivedAs('a2') })],
  [
    'that doesn’t open',
    inRoom('Вера', { id: 'v', omemoError: true, encrypted: false, expectedSender: stranger, ...archivedAs('a2') }),
  ],
  ['in the clear, deleted', inRoom('Вера', { id: 'v', retracted: true, encrypted: false, ...archivedAs('a2') })],
  ['under half of her nick', inRoom('Ве', { id: 'ра v', ...edited, ...opened(stranger), ...archivedAs('a2') })],
])('a text of a stranger %s, under the id and nick of another one, takes its place for nobody', (_what, his) => {
  const hers = his.mucNick === 'Вера' ? veras : { ...veras, mucNick: 'Ве ра' }
  const alsoHis = inRoom(hers.mucNick!, { id: 'a1', ...edited, ...opened(stranger), ...archivedAs('a3') })
  const texts = [hers, his, alsoHis]
  const bodies = () => new Set(list(room).map(({ body }) => body))
  for (const order of [texts, texts.toReversed()])
    for (const take of [
      (text: ChatMessage) => void session().addMessage(text),
      (text: ChatMessage) => void session().addMessages(room, [text], 'archive'),
    ]) {
      session().reset()
      session().setOnline(`${me}/pc`)
      for (const text of [...order, ...order]) take(text)
      expect(list(room)).toHaveLength(3)
      expect(bodies()).toContain(hers.body)
    }

  // Who deletes the stranger's text on this device doesn't lose hers, which an older page may still bring.
  for (const text of list(room)) if (text.stanzaIds?.[0]?.id === 'a2') session().deleteMessageLocal(room, text)
  session().reset()
  session().setOnline(`${me}/pc`)
  session().addMessages(room, texts, 'archive')
  expect(
    list(room)
      .map(({ stanzaIds }) => stanzaIds![0]!.id)
      .toSorted(),
  ).toEqual(['a1', 'a3'])
})

test('an own text in a group comes back as itself, whatever nick the room gave meanwhile', () => {
  const mine = (fields: Partial<ChatMessage>) => own({ to: room, ...fields })
  for (const before of [undefined, 'ivan']) {
    session().reset()
    session().setOnline(`${me}/pc`)
    session().addMessage(mine({ mucNick: before, receipt: 'sending', encrypted: false })) // written offline
    const echo = mine({ mucNick: 'ivan_2', encrypted: true, ...archivedAs('a1') })
    expect(session().addMessage(echo)).toBe(false)
    expect(session().addMessages(room, [echo], 'archive')).toHaveLength(0)
  }
})

test('messages stand in order however they come; one id from two people stays two messages', () => {
  const at = (place: number) => ({ place, fromArchive: true as const })
  for (const nick of ['Яна', 'Анна']) session().addMessage(inRoom(nick, at(1000)))
  session().addMessage(inRoom('Яна', { id: 'm2', ...at(500) }))
  session().addMessages(
    room,
    [inRoom('Анна', { id: 'm3', ...at(700) }), inRoom('Анна', { id: 'm3', ...at(700) })],
    'archive',
  )
  session().addMessage(inRoom('Анна', { id: 'm4', ...at(600) }))
  expect(list(room).map(({ mucNick, id }) => `${mucNick} ${id}`)).toEqual([
    'Яна m2',
    'Анна m4',
    'Анна m3',
    'Анна m1',
    'Яна m1',
  ])
})

test('an old archived message does not replace the newer line in the chat list', () => {
  session().addMessage(own({ body: 'я'.repeat(100), ts: 2000 }))
  session().addMessage(theirs({ id: 'old', fromArchive: true }))
  expect(preview()).toBe(`Вы: ${'я'.repeat(80)}`)
})

test('a displayed marker raises what was sent before it, and nothing is ever lowered', () => {
  session().addMessage(own({ id: 'a', ts: 1, receipt: 'delivered' }))
  session().addMessage(own({ id: 'b', ts: 2, receipt: 'sending' }))
  session().addMessage(own({ id: 'c', ts: 3, stanzaIds: [{ by: me, id: 's3' }] }))
  session().addMessage(own({ id: 'd', ts: 4 }))
  session().updateReceipt('s3', 'displayed')
  session().updateReceipt('c', 'delivered')
  expect(list().map(({ receipt }) => receipt)).toEqual(['displayed', 'sending', 'displayed', undefined])
})

test('a receipt reaches only the chat of its sender', () => {
  session().addMessage(own({ id: 'a' }))
  session().updateReceipt('a', 'displayed', petr)
  expect(find('a')?.receipt).toBeUndefined()
  session().updateReceipt('a', 'displayed', `${olga}/phone`)
  expect(find('a')?.receipt).toBe('displayed')
})

test.each(['taken back', 'deleted here'])('a text that was %s stands in no answer to it, edited or not', (how) => {
  const answer = { replyToId: 'm1', replyToFrom: olga, replyToBody: 'Код 4711' }
  session().addMessage(theirs({ body: 'Код 4711' }))
  session().addMessage(own({ id: 'm2', ts: 2000, ...answer }))
  session().addMessage(own({ id: 'm3', ts: 3000, replyToId: 'm2', replyToFrom: me, replyToBody: 'Спасибо' }))
  session().applyMessageCorrection(olga, find('m1')!, 'Код 4712', 'e1')
  session()[how === 'taken back' ? 'markMessageRetracted' : 'deleteMessageLocal'](olga, find('m1')!)
  expect([find('m2')?.replyToBody, find('m3')?.replyToBody]).toEqual(['Сообщение удалено', 'Спасибо'])
})

test('a deleted text does not return with a copy that opens, nor with an edit that waited', () => {
  session().addMessage(theirs({ body: '🔒', omemoError: true }))
  session().markMessageRetracted(olga, find('m1')!)
  session().applyMessageCorrection(olga, find('m1')!, 'Тайна', 'e1')
  session().addMessages(olga, [theirs({ body: 'Тайна', encrypted: true, authenticatedSender: olga })], 'archive')
  expect(find('m1')).toMatchObject({ retracted: true, body: 'Сообщение удалено' })
  expect(preview()).toBe('🗑 Сообщение удалено')
})

test('whoever takes another’s id shares neither his reactions nor his end', () => {
  const [boris, spam] = [inRoom('Борис', { fromArchive: true }), inRoom('Спам', { fromArchive: true, ts: 2000 })]
  const left = () => list(room).map(({ mucNick, reactions }) => [mucNick, reactions])
  session().addMessages(room, [boris, spam], 'archive')
  session().takeReactions(room, [{ message: spam, who: me, emojis: ['👎'], at: 1 }])
  expect(left()).toEqual([
    ['Борис', undefined],
    ['Спам', { '👎': [me] }],
  ])
  session().deleteMessageLocal(room, spam)
  session().addMessages(room, [boris, spam], 'archive')
  expect(left()).toEqual([['Борис', undefined]])
})

test('what was deleted in a group stays away when its sender sends it again, but nobody else can hide behind its name', () => {
  const entry = (id: string, by: string) =>
    inRoom('Борис', { encrypted: true, authenticatedSender: by, stanzaIds: [{ by: room, id }] })
  session().addMessage(entry('a1', olga))
  session().deleteMessageLocal(room, list(room)[0]!)
  session().addMessage(entry('a2', olga))
  expect(list(room)).toEqual([])
  session().addMessage(entry('a3', petr))
  expect(list(room)).toHaveLength(1)
})

test('what a simple bot says each morning under the same id stands there each day, and is deleted alone', () => {
  const day = 86_400_000
  const says = (n: number) => theirs({ ts: n * day, encrypted: false, stanzaIds: [{ by: me, id: `a${n}` }] })
  session().addMessages(olga, [says(1), says(2)], 'archive')
  session().deleteMessageLocal(olga, list()[1]!)
  session().addMessages(olga, [says(1), says(2), says(3)], 'archive')
  expect(list().map(({ ts }) => ts / day)).toEqual([1, 3])
})

test('what one tab deletes goes from the other too', () => {
  const said = (n: number, more = {}) => ({
    id: `m${n}`,
    from: olga,
    to: me,
    body: `${n}`,
    ts: n,
    mine: false,
    ...more,
  })
  const waits = said(4, { from: me, to: olga, mine: true, receipt: 'sending' })
  const texts = [said(1), said(2), said(3, { replyToId: 'm1', replyToBody: '1' }), waits]
  session().addMessages(olga, texts, 'disk')
  session().deleteMessagesLocal(olga, [texts[0]!, waits])
  session().reset() // the other tab had them, too
  session().setOnline(`${me}/tab`)
  session().addMessages(olga, texts, 'backup')
  for (const key of Object.keys(localStorage)) session().followDeletions(key)
  expect(list().map(({ id, replyToBody }) => [id, replyToBody])).toEqual([
    ['m2', undefined],
    ['m3', 'Сообщение удалено'],
  ])
})

test('the chat list does not go on showing a message that was deleted here', () => {
  session().addMessage(theirs({ id: 'a', ts: 1, body: 'Первое' }))
  session().addMessage(theirs({ id: 'b', ts: 2, body: 'Второе', originId: 'o2' }))
  session().deleteMessageLocal(olga, find('b')!)
  expect([list().length, preview()]).toEqual([1, 'Первое'])
  session().deleteMessageLocal(olga, find('a')!)
  expect([list().length, preview()]).toEqual([0, ''])
})

test('an edited message that is not the newest leaves the chat list alone', () => {
  session().addMessage(theirs({ id: 'a', ts: 1 }))
  session().addMessage(theirs({ id: 'b', ts: 2 }))
  session().applyMessageCorrection(olga, find('a')!, 'Иначе')
  expect([find('a')?.body, find('a')?.edited, preview()]).toEqual(['Иначе', true, 'Привет'])
})

test('one person’s reactions are replaced as a whole', () => {
  session().addMessage(theirs({}))
  const says = (who: string, emojis: string[], at = 1) => ({ message: theirs({}), who, emojis, at })
  session().takeReactions(olga, [says(`${olga}/x`, ['👍', '__proto__']), says(me, ['👍', '', '🔥'])])
  expect(reactionsOf(find('m1')!, me)).toEqual(['👍', '🔥'])
  session().takeReactions(olga, [says(olga, [], 2)])
  expect(find('m1')?.reactions).toEqual({ '👍': [me], '🔥': [me] })
})

test('who displayed a room message is remembered, also before the message comes', () => {
  vi.useFakeTimers()
  onTestFinished(() => {
    vi.useRealTimers()
  })
  session().addMessageReader(room, 's1', 'Анна')
  session().addMessages(room, [inRoom('Яна', { stanzaIds: [{ by: room, id: 's1' }] })], 'archive')
  session().addMessageReader(room, 's1', 'Пётр')
  expect(find('m1', room)?.readBy).toEqual(['Анна', 'Пётр'])
  vi.advanceTimersByTime(400)
  expect(JSON.parse(localStorage.getItem('tremzorchat-readby')!)).toEqual({
    by: { [`${room}|s1`]: ['Анна', 'Пётр'], [`${room}|m1`]: ['Пётр'] },
    order: [`${room}|s1`, `${room}|m1`],
  })
  session().clearChat(room)
  session().addMessage(inRoom('Яна'))
  expect(find('m1', room)?.readBy).toBeUndefined()
})

test('a chat read on another device keeps the count of what came after', () => {
  for (const ts of [1, 2, 3, 4]) session().addMessage(theirs({ id: `m${ts}`, ts }))
  expect(session().markReadUpTo(olga, 'unknown')).toBe(false)
  expect(session().markReadUpTo(olga, 'm2')).toBe(true)
  expect([session().totalUnread(), useChatPrefs.getState().get(olga)]).toMatchObject([
    2,
    { unread: 2, readUpToId: 'm2', readUpToTs: 2 },
  ])
  session().markRead(olga)
  expect(session().markReadUpTo(olga, 'm3')).toBe(true)
  expect(useChatPrefs.getState().get(olga)).toMatchObject({ unread: 0, readUpToId: 'm4', readUpToTs: 4 })
})

test('what is unread in a group stays so while the group tells its past again after a restart', () => {
  const tell = (ts: number) => session().addMessage(theirs({ id: `m${ts}`, ts }))
  tell(1)
  session().markRead(olga)
  tell(2)
  session().reset()
  session().setOnline(`${me}/pc`)
  tell(1)
  session().markReadUpTo(olga, 'm1') // as this device had told the others
  tell(2)
  expect(useChatPrefs.getState().get(olga).unread).toBe(1)
})

test('what was deleted here does not come back from the archive, and nothing else is kept out', () => {
  const archived = (id: string, ts: number) => theirs({ id, ts, fromArchive: true })
  const ids = () => list().map(({ id }) => id)
  const restart = () => {
    session().reset()
    session().setOnline(`${me}/pc`)
  }
  session().addMessages(olga, [archived('a', 1000), archived('b', 2000)], 'archive')
  session().deleteMessageLocal(olga, find('b')!)
  restart()
  session().addMessages(olga, [archived('a', 1000), archived('b', 2000)], 'archive')
  expect(session().addMessage(archived('b', 2000))).toBe(false)
  expect(session().addMessage(theirs({ id: 'b', ts: 9000, encrypted: true }))).toBe(false) // it left once more
  expect(ids()).toEqual(['a'])

  session().addMessage(own({ id: 'late', ts: 5000 }))
  session().clearChat(olga)
  restart()
  // The server stamped the own message later than this device did; "missed" came while the connection was down.
  const late = own({ id: 'late', ts: 9000, fromArchive: true })
  session().addMessages(
    olga,
    [archived('never loaded', 500), archived('a', 1000), archived('missed', 4000), late],
    'archive',
  )
  expect(ids()).toEqual(['missed'])
})
