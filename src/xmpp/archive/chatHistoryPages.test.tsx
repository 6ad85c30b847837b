import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { forgetAccountValues } from '@/core/account/perAccount'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { NS } from '@/core/namespaces'
import { CONTROL_NS } from '@/core/protocol/controlPayload'
import { encodeRecoveryReplacement } from '@/core/protocol/recoveryPayload'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { encodeMessageAction } from '@/xmpp/actions/messageActionPayload'
import { catchUpArchive } from '@/xmpp/archive/archiveCatchUp'
import { collectMamResult } from '@/xmpp/archive/archiveQuery'
import { ensureChatHistoryLoaded, fetchMamHistory, loadOlderChatHistory } from '@/xmpp/archive/chatHistoryPages'
import { fakeArchive, type FakeArchive } from '@/xmpp/testing/archive'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { setLocalJid, setXmpp } from '@/xmpp/client/sessionRuntime'
import { control, encryption, recovery } from '@/xmpp/ports'
import { handleChatMessage } from '@/xmpp/receiving/handleMessage'
import { plugMessaging, plugTexts, sealed } from '@/xmpp/testing/messaging'
import { plug } from '@/xmpp/testing/plug'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'
const room = 'club@groups.kavinta.test'
const NOON = Date.parse('2026-05-01T12:00:00Z')

let archive: FakeArchive

const session = () => useSession.getState()
const said = (from: string, id: string, text = id) =>
  xml('message', { type: 'chat', from, to: from === anna ? boris : anna, id }, ...sealed(text))
/** Boris, in a chat or a group, with the id that tells a message which is sent again. */
function sayIn(chat: string, id: string, text = id, hasOrigin = true): Element {
  const message = said(boris, id, text)
  if (hasOrigin) message.append(xml('origin-id', { xmlns: NS.SID, id }))
  if (chat === room) {
    Object.assign(message.attrs, { type: 'groupchat', from: `${room}/boris` })
    message.append(xml('x', { xmlns: NS.MUC_USER }, xml('item', { jid: boris })))
  }
  return message
}
const edit = (targetId: string, body: string) =>
  said(boris, `edit-${body}`, encodeMessageAction({ v: 1, kind: 'edit', targetId, body }))
const retraction = (targetId: string) => said(boris, 'gone', encodeMessageAction({ v: 1, kind: 'retract', targetId }))
const receipts = (length: number) =>
  Array.from({ length }, () => xml('message', { from: boris }, xml('received', { xmlns: NS.RECEIPTS, id: 'x' })))
const bodies = () => messagesWith(boris).map(({ body }) => body)

async function readBackwards(chat = boris): Promise<void> {
  await ensureChatHistoryLoaded(chat)
  while (await loadOlderChatHistory(chat));
}

beforeEach(() => {
  vi.useFakeTimers({ now: NOON + 600_000, toFake: ['Date'] })
  localStorage.clear()
  archive = fakeArchive()
  setXmpp(archive.client)
  setLocalJid(`${anna}/1`)
  session().reset()
  session().setOnline(`${anna}/1`)
  forgetAccountValues()
  plugMessaging()
})
afterEach(() => void vi.useRealTimers())

test.each([
  ['forwards', [catchUpArchive]],
  ['backwards', [readBackwards]],
  ['forwards, then backwards', [catchUpArchive, readBackwards]],
  ['backwards, then forwards', [readBackwards, catchUpArchive]],
])('a talk within one second keeps its order over all pages when it is read %s', async (_, readings) => {
  const talk = Array.from({ length: 130 }, (_, n) => `m${999 - n}`)
  archive.stampOf = () => new Date(NOON).toISOString()
  archive.messages = talk.map((id, n) => said(n % 3 ? boris : anna, id))
  for (const read of readings) {
    await read()
    expect(bodies()).toEqual(talk)
  }
})

test('a text that was sent once more stands where it was said first, also when its page is read again', async () => {
  const open = (message: Element) => message.getChild('encrypted')?.getChildText('payload') ?? null
  plugTexts((message) => (message.attrs.id === 'lost' ? null : open(message)))
  plug(recovery.isAuthorized, () => true)
  plug(recovery.accept, () => {
    const ts = Date.parse(archive.stampOf(0))
    const locked = { id: 'lost', from: boris, to: anna, body: '🔒', ts, mine: false, omemoError: true }
    session().addMessage({ ...locked, fromArchive: true })
    return Promise.resolve(true)
  })
  const answer = encodeRecoveryReplacement({ type: 'replacement', messageId: 'lost', body: 'Нашлось' })
  archive.messages = [said(boris, 'lost'), said(boris, 'next'), said(boris, 'omrep', answer)]
  await fetchMamHistory(boris)
  await fetchMamHistory(boris)
  expect(bodies()).toEqual(['Нашлось', 'next'])
})

test.each([
  ['right', 0],
  ['fast', 30_000],
  ['slow', -30_000],
])('question and answer stay in order on a device whose clock is %s', async (_, off) => {
  vi.setSystemTime(NOON + 300 + off)
  session().addMessage({ id: 'q', from: anna, to: boris, body: 'q', ts: Date.now(), mine: true })
  vi.setSystemTime(NOON + 800 + off)
  await handleChatMessage(said(boris, 'a'))
  archive.stampOf = () => new Date(NOON).toISOString()
  archive.messages = [said(anna, 'q'), said(boris, 'a')]
  await readBackwards()

  await handleChatMessage(edit('a', 'answer'))
  expect(session().contacts).toMatchObject([{ lastPreview: 'answer' }])
  vi.setSystemTime(NOON + 5000 + off)
  await handleChatMessage(said(boris, 'more'))
  expect(bodies()).toEqual(['q', 'answer', 'more'])
})

test('older pages undo no edit and bring back nothing that was taken back', async () => {
  archive.messages = [said(boris, 'a'), said(boris, 'b'), said(boris, 'c'), edit('a', 'first')]
  archive.messages.push(...receipts(40), edit('a', 'second'), retraction('b'))
  await ensureChatHistoryLoaded(boris)
  await handleChatMessage(edit('c', 'live'))
  await readBackwards()
  expect(bodies()).toEqual(['second', 'Сообщение удалено', 'live'])
})

test('a text that was edited twice keeps its newest words for whoever heard both edits and scrolls up', async () => {
  const [text, first, second] = [said(boris, 'a'), edit('a', 'first'), edit('a', 'second')]
  for (const message of [text, first, second]) await handleChatMessage(message)
  archive.messages = [text, first, ...receipts(40), second]
  await readBackwards()
  expect(bodies()).toEqual(['second'])
})

test.each([
  ['is read backwards', readBackwards, []],
  [
    'was written here',
    catchUpArchive,
    [{ id: 'own', from: anna, to: boris, body: 'own', ts: NOON + 500_000, mine: true }],
  ],
])('an own text that left twice and opens only once stands where it came first when it %s', async (_, read, here) => {
  const open = (message: Element) => message.getChild('encrypted')?.getChildText('payload') ?? null
  plugTexts((message) => (open(message) === 'closed' ? null : open(message)))
  archive.messages = [said(anna, 'own', 'closed'), said(boris, 'a'), ...receipts(40), said(anna, 'own')]
  for (const message of here) session().addMessage({ ...message, encrypted: true })
  await read()
  expect(bodies()).toEqual(['own', 'a'])
})

test.each([
  ['stands where it came first', boris, 0, true, ['twice', 'a']],
  ['stands there too when its copies are in two pages', boris, 40, true, ['twice', 'a']],
  ['stands there too in a group', room, 40, true, ['twice', 'a']],
  ['may be another text where ids are counted anew', boris, 40, false, ['a', 'twice']],
])(
  'somebody’s text that left twice and opens only once, since this device was new in between, %s',
  async (_, chat, between, hasOrigin, order) => {
    const open = (message: Element) => message.getChild('encrypted')?.getChildText('payload') ?? null
    plugTexts((message) => (open(message) === 'closed' ? null : open(message)))
    session().setContacts([{ jid: room, name: 'Клуб', kind: 'group', mucNick: 'anna' }])
    const says = (id: string, text = id) => sayIn(chat, id, text, hasOrigin)
    archive.messages = [
      says('never', 'closed'),
      says('twice', 'closed'),
      says('a'),
      ...receipts(between),
      says('twice'),
    ]
    await readBackwards(chat)
    await fetchMamHistory(chat)
    expect(messagesWith(chat).map(({ body }) => body)).toEqual(order)
  },
)

test.each([boris, room])('a text that comes again and stays locked stands where it came first: %s', async (chat) => {
  const open = (message: Element) => message.getChild('encrypted')?.getChildText('payload') ?? null
  plugTexts((message) => (open(message) === 'closed' ? null : open(message)))
  session().setContacts([{ jid: room, name: 'Клуб', kind: 'group', mucNick: 'anna', mucOccupantJids: { boris } }])
  const says = (id: string, text = id) => sayIn(chat, id, text)
  archive.messages = [says('twice', 'closed'), says('a'), ...receipts(40), says('twice', 'closed')]
  await handleChatMessage(says('twice', 'closed'))
  await readBackwards(chat)
  expect(messagesWith(chat).map(({ id }) => id)).toEqual(['twice', 'a'])
})

test('a text that waits for the confirmation of its device keeps its place among the others', async () => {
  const textOf = (message: Element) => message.getChild('encrypted')?.getChildText('payload') ?? null
  plugTexts((message) => (textOf(message) === 'locked' ? null : textOf(message)))
  archive.messages = ['a', 'locked', 'b'].map((id) => said(boris, id))
  const live = said(boris, 'locked')
  live.append(xml('stanza-id', { xmlns: NS.SID, by: anna, id: '1' }))
  await handleChatMessage(live)
  await readBackwards()
  expect(messagesWith(boris).map(({ id }) => id)).toEqual(['a', 'locked', 'b'])
})

test('what a friend wrote before this device was there stands locked in its place, also after a reload', async () => {
  plug(encryption.decryptMessage, async (message) => {
    const text = message.getChild('encrypted')!.getChildText('payload')!
    return text === 'closed' ? { is: 'closed', why: 'no key', hint: '' } : { is: 'text', text }
  })
  const twice = (text: string) => sayIn(boris, 'twice', text)
  archive.messages = [twice('closed'), said(boris, 'old', 'closed'), said(anna, 'own', 'closed'), twice('twice')]
  archive.messages.push(said(boris, 'new'))
  const read = async (...ways: (() => Promise<unknown>)[]) => {
    session().reset()
    session().setOnline(`${anna}/1`)
    for (const way of ways) await way()
    return messagesWith(boris).map(({ id, omemoError }) => (omemoError ? `🔒 ${id}` : id))
  }
  const shown = ['twice', '🔒 old', '🔒 own', 'new']
  expect(await read(catchUpArchive)).toEqual(shown)
  expect(await read(catchUpArchive, readBackwards, () => fetchMamHistory(boris))).toEqual(shown)
})

test('what was written in a group for others stands locked after a reload, but for what is older than one’s coming', async () => {
  plug(encryption.decryptMessage, async (message) => {
    const text = message.getChild('encrypted')!.getChildText('payload')!
    return text === 'closed' ? { is: 'closed', why: 'no key', hint: '' } : { is: 'text', text }
  })
  const forClara = (id: string) => {
    const message = sayIn(room, id, 'closed')
    message.getChild('encrypted')!.getChild('header')!.getChild('key')!.attrs.jid = 'clara@kavinta.test'
    return message
  }
  session().setContacts([{ jid: room, name: 'Клуб', kind: 'group', mucNick: 'anna' }])
  archive.stampOf = (n) => new Date(NOON + n * 1000).toISOString()
  archive.messages = [forClara('before'), sayIn(room, 'a'), forClara('for others'), sayIn(room, 'b')]
  useChatPrefs.getState().patch(room, { since: NOON + 1000 })
  await readBackwards(room)
  expect(messagesWith(room).map(({ id, omemoError }) => (omemoError ? `🔒 ${id}` : id))).toEqual([
    'a',
    '🔒 for others',
    'b',
  ])
})

test('a page shows what the peer has read', async () => {
  const mark = xml('message', { from: boris }, xml('displayed', { xmlns: NS.CHAT_MARKERS, id: 'read' }))
  archive.messages = [said(anna, 'read'), mark, said(anna, 'unread')]
  await readBackwards()
  expect(messagesWith(boris).map(({ receipt }) => receipt)).toEqual(['displayed', 'delivered'])
})

test('a page of a group shows who has read its texts, and who was moved by them, however the archive is read', async () => {
  session().setContacts([{ jid: room, name: 'Клуб', kind: 'group', mucJoined: true, mucNick: 'anna' }])
  plug(control.isAuthenticated, () => true)
  plug(control.open, (message) => Promise.resolve(message))
  const byBoris = (id: string, ...children: Element[]) => {
    const message = sayIn(room, id)
    return xml('message', message.attrs, ...children, message.getChild('x', NS.MUC_USER))
  }
  const heart = xml('reactions', { xmlns: NS.REACTIONS, id: 'm1', at: '5' }, xml('reaction', {}, '❤️'))
  archive.messages = [
    sayIn(room, 'm1'),
    byBoris('seen', xml('displayed', { xmlns: NS.CHAT_MARKERS, id: 'm1' })),
    byBoris('heart', heart, xml('control', { xmlns: CONTROL_NS, kind: 'reactions' })),
    ...Array.from({ length: 100 }, (_, n) =>
      byBoris(`seen ${n}`, xml('displayed', { xmlns: NS.CHAT_MARKERS, id: 'x' })),
    ),
  ]
  await ensureChatHistoryLoaded(room)
  expect(messagesWith(room)).toEqual([])
  await loadOlderChatHistory(room) // what lies between texts asks for no further scrolling
  expect(messagesWith(room)).toMatchObject([{ id: 'm1', readBy: ['boris'], reactions: { '❤️': [boris] } }])
})

test('only what fills a chat shows as loading', async () => {
  const look = fetchMamHistory(boris, { keepCursor: true })
  expect(session().mamLoading[boris]).toBeFalsy()
  await look
  const fill = fetchMamHistory(boris)
  expect(session().mamLoading[boris]).toBe(true)
  await fill
})

test('a chat stops loading when its connection is gone', async () => {
  const loading = fetchMamHistory(boris)
  setXmpp(null)
  await expect(loading).rejects.toThrow('earlier account or connection')
  expect(session().mamLoading[boris]).toBe(false)
})

test('nobody but the archive that was asked can answer', async () => {
  vi.spyOn(archive.client.iqCaller, 'request').mockImplementation((iq) => {
    const result = { xmlns: NS.MAM, id: '1', queryid: iq.getChild('query')!.attrs.queryid }
    const forwarded = xml('forwarded', { xmlns: NS.FORWARD }, said(boris, 'forged'))
    collectMamResult(xml('message', { from: 'vera@kavinta.test' }, xml('result', result, forwarded)))
    return Promise.resolve(xml('iq'))
  })
  await readBackwards()
  expect(bodies()).toEqual([])
})

test('pages that were read while another tab had the keys are read again once this one has them', async () => {
  const open = (message: Element) => message.getChild('encrypted')?.getChildText('payload') ?? null
  let hasKeys = false
  plug(encryption.isReady, () => hasKeys)
  plugTexts((message) => (hasKeys ? open(message) : null))
  archive.messages = Array.from({ length: 130 }, (_, n) => said(n % 2 ? anna : boris, `m${n}`))
  const readable = () => messagesWith(boris).filter(({ omemoError }) => !omemoError).length
  await ensureChatHistoryLoaded(boris)
  await loadOlderChatHistory(boris)
  await ensureChatHistoryLoaded(boris)
  expect(readable()).toBe(0)
  hasKeys = true
  await ensureChatHistoryLoaded(boris)
  expect([readable(), messagesWith(boris).length]).toEqual([80, 80])
  await readBackwards()
  expect(bodies()).toEqual(archive.messages.map(({ attrs }) => attrs.id))
})

test('an own text that the queue shows again after a crash goes with what a moderator removed meanwhile', async () => {
  session().setContacts([{ jid: room, name: 'Клуб', kind: 'group', mucNick: 'anna' }])
  const removal = (name: string) => xml(name, { xmlns: NS.RETRACT, id: '0' }, xml('moderated', { xmlns: NS.MODERATE }))
  archive.messages = [
    xml('message', { type: 'groupchat', from: `${room}/anna`, id: 'm1' }, removal('retracted')),
    xml('message', { type: 'groupchat', from: room, id: 'notice' }, removal('retract')),
  ]
  const own = { from: anna, to: room, ts: NOON, mine: true, mucNick: 'anna' }
  for (const id of ['m1', 'm2']) session().addMessage({ ...own, id, body: id })
  await readBackwards(room)
  expect(messagesWith(room).map(({ id, retracted }) => [id, retracted])).toEqual([
    ['m1', true],
    ['m2', undefined],
  ])
})
