import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { placeByConfirmation } from '@/core/places/ownPlaces'
import type { ChatMessage } from '@/core/session/chatMessage'
import { messagesWith } from '@/core/session/storedMessages'
import { useSession } from '@/core/session/sessionStore'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setLocalJid, setXmpp } from '@/xmpp/client/sessionRuntime'
import { NS } from '@/core/namespaces'
import { leavesAgain } from '@/core/ports'
import { CLOSED_HINTS } from '@/core/protocol/omemoElements'
import { encodeMessageAction } from '@/xmpp/actions/messageActionPayload'
import { createLiveStanzaBuffer } from '@/xmpp/archive/startupBuffer'
import { AT_ONCE } from '@/xmpp/outbox/outboxItems'
import { createTextOutbox } from '@/xmpp/outbox/textOutbox'
import { androidNotifications, control, encryption, recovery, roomRecipients } from '@/xmpp/ports'
import { plugTexts, sealed } from '@/xmpp/testing/messaging'
import { plug } from '@/xmpp/testing/plug'
import { handleChatMessage } from '@/xmpp/receiving/handleMessage'
import { noteRosterLoaded } from '@/xmpp/roster/knownPeople'
import { sendChatState } from '@/xmpp/sending/chatState'
import { originIdChild } from '@/xmpp/sending/textStanza'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'

beforeEach(() => {
  useSession.getState().reset()
  useSession.getState().setOnline(`${anna}/1`)
  setLocalJid(`${anna}/1`)
})
afterEach(() => {
  useSession.getState().reset()
  setLocalJid(null)
  setXmpp(null)
  vi.useRealTimers()
})

test.each([
  ['not-acceptable', 'sent', 'failed'],
  ['not-acceptable', 'delivered', 'delivered'],
  // Only one of its devices went away: the archive has the message for it.
  ['recipient-unavailable', 'sent', 'sent'],
] as const)('a text that comes back with "%s" after it was %s is %s', async (condition, before, after) => {
  const own: ChatMessage = { id: 'm1', from: anna, to: boris, body: 'Привет', ts: 1, mine: true, receipt: before }
  useSession.getState().addMessage(own)
  const reason = xml(condition, { xmlns: 'urn:ietf:params:xml:ns:xmpp-stanzas' })
  await handleChatMessage(xml('message', { type: 'error', from: boris, id: 'm1' }, xml('error', {}, reason)))
  expect(messagesWith(boris)).toMatchObject([{ receipt: after }])
})

test('somebody in a group can neither give texts back in its name nor speak as the group', async () => {
  const room = 'club@groups.kavinta.test'
  useSession.getState().setContacts([{ jid: room, name: 'Клуб', kind: 'group', mucNick: 'anna' }])
  useSession.getState().addMessage({ id: 'm1', from: anna, to: room, body: 'Привет', ts: 1, mine: true })
  const returned = (from: string) => {
    const reason = xml('not-acceptable', { xmlns: 'urn:ietf:params:xml:ns:xmpp-stanzas' })
    return handleChatMessage(xml('message', { type: 'error', from, id: 'm1' }, xml('error', {}, reason)))
  }
  await returned(`${room}/eva`)
  await handleChatMessage(
    xml('message', { type: 'chat', from: `${room}/eva`, to: anna, id: 'e' }, xml('body', {}, 'Вас удалят')),
  )
  expect(messagesWith(room).map(({ mucNick, receipt }) => [mucNick, receipt])).toEqual([
    [undefined, undefined],
    ['eva', undefined],
  ])
  await returned(room)
  expect(messagesWith(room)[0]?.receipt).toBe('failed')
})

test('what somebody in a group writes to the user alone is one text, whether the list of groups is there or not', async () => {
  const room = 'club@groups.kavinta.test'
  const whisper = () =>
    handleChatMessage(xml('message', { type: 'chat', from: `${room}/eva`, to: anna, id: 'e' }, xml('body', {}, 'Тсс')))
  await whisper()
  useSession.getState().setContacts([{ jid: room, name: 'Клуб', kind: 'group', mucNick: 'anna' }])
  await whisper()
  expect(messagesWith(room)).toMatchObject([{ mucNick: 'eva' }])
})

test('whoever reads in a group belongs to it, though he may be gone before anybody writes', async () => {
  const room = 'club@groups.kavinta.test'
  useSession.getState().setContacts([{ jid: room, name: 'Клуб', kind: 'group', mucNick: 'anna' }])
  useSession.getState().setMucOccupant(room, 'Боря', true, `${boris}/phone`)
  const met = vi.fn()
  plug(roomRecipients.meet, met)
  const mark = xml('received', { xmlns: NS.CHAT_MARKERS, id: 'here' })
  await handleChatMessage(xml('message', { type: 'groupchat', from: `${room}/Боря`, id: 'here' }, mark))
  expect(met).toHaveBeenCalledWith(anna, room, boris, { isOld: false })
  expect(messagesWith(room)).toEqual([])
})

test('texts stand in the order in which they came, in whichever they open', async () => {
  const opens = new Map<string, () => void>()
  plugTexts((message) => {
    const text = message.attrs.id!
    return new Promise((resolve) => opens.set(text, () => resolve(text)))
  })
  const encrypted = () => xml('encrypted', { xmlns: NS.OMEMO }, xml('header', { sid: '1' }), xml('payload', {}, 'x'))
  const came = ['m1', 'm2', 'm3'].map((id) =>
    handleChatMessage(xml('message', { type: 'chat', from: boris, to: anna, id }, encrypted())),
  )
  await vi.waitUntil(() => opens.size === 3)
  for (const id of ['m3', 'm1', 'm2']) {
    opens.get(id)!()
    await vi.waitUntil(() => messagesWith(boris).some((message) => message.id === id))
  }
  await Promise.all(came)
  expect(messagesWith(boris).map(({ id }) => id)).toEqual(['m1', 'm2', 'm3'])
})

test('a notice doesn’t repeat what a refused device wrote in a friend’s name', async () => {
  const told: string[] = []
  plug(androidNotifications.incoming, ({ body }) => Promise.resolve(void told.push(body)))
  plugTexts(() => 'Одолжи денег')
  plug(encryption.isRefusedWriting, (_sender, device) => device === 7)
  for (const sid of ['7', '8']) {
    const encrypted = xml('encrypted', { xmlns: NS.OMEMO }, xml('header', { sid }), xml('payload', {}, 'x'))
    await handleChatMessage(xml('message', { type: 'chat', from: boris, to: anna, id: sid }, encrypted))
  }
  expect(told).toEqual(['Недоверенное устройство · возможна подмена', 'Одолжи денег'])
})

test.each([
  ['somebody else', 'boris'],
  ['another own device', 'anna'],
])('in a group an own text moves only below what overtook it, from %s', async (_whom, nick) => {
  const room = 'club@groups.kavinta.test'
  const comes = (speaker: string, id: string) =>
    handleChatMessage(
      xml(
        'message',
        { type: 'groupchat', from: `${room}/${speaker}`, to: anna, id },
        xml('body', {}, id),
        xml('stanza-id', { xmlns: NS.SID, by: room, id: `${id} in the archive` }),
      ),
    )
  useSession.getState().setContacts([{ jid: room, name: 'Клуб', kind: 'group', mucNick: 'anna' }])
  for (const id of ['first', 'second'])
    useSession.getState().addMessage({ id, from: anna, to: room, body: id, ts: 1, mine: true, receipt: 'sending' })
  const { place } = messagesWith(room)[0]!
  await Promise.all([comes('anna', 'first'), comes(nick, 'question'), comes('anna', 'second')])
  expect(messagesWith(room).map(({ id }) => id)).toEqual(['first', 'question', 'second'])
  expect(messagesWith(room)[0]!.place).toBe(place)
})

test.each([
  ['nobody else may read it yet', boris, 9, false, CLOSED_HINTS.notAllowed],
  ['only the other device was confirmed', anna, 9, false, CLOSED_HINTS.deviceUnconfirmed],
  ['the disk is full', anna, 1, true, CLOSED_HINTS.diskFull],
  ['nothing, since the keys don’t fit', anna, 1, false, CLOSED_HINTS.lost],
])('a locked group text says what it waits for: %s', async (_case, owner, device, isFull, text) => {
  const room = 'club@groups.kavinta.test'
  const { setContacts, setMucOccupant } = useSession.getState()
  setContacts([{ jid: room, name: 'Клуб', kind: 'group', mucNick: 'anna' }])
  setMucOccupant(room, 'boris', true, `${boris}/phone`)
  plug(encryption.getDeviceId, () => 1)
  plug(encryption.isReady, () => true)
  plug(encryption.areKeysUnsaved, () => isFull)
  const key = xml('key', { rid: String(device), jid: owner })
  const locked = xml('encrypted', { xmlns: NS.OMEMO }, xml('header', { sid: '2' }, key), xml('payload', {}, 'x'))
  await handleChatMessage(xml('message', { type: 'groupchat', from: `${room}/boris`, to: anna, id: 'g1' }, locked))
  expect(messagesWith(room)).toMatchObject([{ body: text, omemoError: true }])
})

test('a group text that came before its sender was known shows once it opens, not as locked', async () => {
  const room = 'club@groups.kavinta.test'
  const { setContacts, setMucOccupant } = useSession.getState()
  setContacts([{ jid: room, name: 'Клуб', kind: 'group', mucNick: 'anna' }])
  let text: string | null = null
  plugTexts(() => text)
  const message = () =>
    xml(
      'message',
      { type: 'groupchat', from: `${room}/boris`, to: anna, id: 'g1' },
      xml('encrypted', { xmlns: NS.OMEMO }, xml('header', { sid: '1' }), xml('payload', {}, 'x')),
    )
  await handleChatMessage(message())
  expect(messagesWith(room)).toEqual([])

  setMucOccupant(room, 'boris', true, `${boris}/phone`)
  text = 'Привет'
  await handleChatMessage(message())
  expect(messagesWith(room)).toMatchObject([{ body: 'Привет', encrypted: true }])
})

test.each([
  ['a text', `${boris}/Вера`, () => xml('body', {}, 'Это Вера')],
  ['a subject', `${boris}/x`, () => xml('subject', {}, 'Вера')],
  ['a removal', boris, () => xml('retract', { xmlns: NS.RETRACT, id: 'm1' }, xml('moderated', { xmlns: NS.MODERATE }))],
])('%s that a person sends as if he were a room changes nothing', async (_, from, child) => {
  useSession.getState().addMessage({ id: 'm1', from: anna, to: boris, body: 'Привет', ts: 1, mine: true })
  const { contacts, messages } = useSession.getState()
  await handleChatMessage(xml('message', { type: 'groupchat', from, to: anna, id: 'g1' }, child()))
  expect(useSession.getState().contacts).toEqual(contacts)
  expect(useSession.getState().messages).toEqual(messages)
})

test('a text that is being opened while the line breaks and returns shows once', async () => {
  let open = (_text: string) => {}
  const opened = new Promise<string>((resolve) => (open = resolve))
  plugTexts(() => opened)
  const text = () => xml('message', { type: 'chat', from: `${boris}/x`, to: anna, id: 'm1' }, ...sealed('Привет'))
  setXmpp({} as XmppClient)
  const live = handleChatMessage(text())
  useSession.getState().setReconnecting()
  setXmpp({} as XmppClient)
  setLocalJid(`${anna}/2`)
  useSession.getState().setOnline(`${anna}/2`)
  const repeated = handleChatMessage(text())
  open('Привет')
  await live
  expect(messagesWith(boris)).toMatchObject([{ body: 'Привет' }])
  await repeated
  expect(messagesWith(boris)).toHaveLength(1)
})

test.each([
  ['opens with another key is asked for again', 'no key', 1],
  ['waits for the reader to confirm a device is not', 'decision', 0],
] as const)('a text that %s', async (_, why, copies) => {
  const ask = vi.fn(() => Promise.resolve(true))
  plug(recovery.request, ask)
  plug(encryption.decryptMessage, () => Promise.resolve({ is: 'closed', why, hint: '' }))
  await handleChatMessage(xml('message', { type: 'chat', from: `${boris}/x`, to: anna, id: 'm1' }, ...sealed('x')))
  await new Promise((resolve) => setTimeout(resolve))
  expect(ask).toHaveBeenCalledTimes(copies)
})

const room = 'club@groups.kavinta.test'
const forged = xml('delay', { xmlns: NS.DELAY, from: 'kavinta.test', stamp: '2099-01-01T00:00:00Z' })
const byRoom = xml('delay', { xmlns: NS.DELAY, from: room, stamp: '2026-01-02T00:00:00Z' })

test.each([
  ['a private text', 'chat', boris, [forged], 5000],
  ['a group text', 'groupchat', `${room}/boris`, [forged], 5000],
  ['a text that the room replays', 'groupchat', `${room}/boris`, [forged, byRoom], Date.parse('2026-01-02')],
])('%s has the time of its arrival, or the room’s', async (_case, type, from, delays, ts) => {
  useSession.getState().setContacts([{ jid: room, name: 'Клуб', kind: 'group', mucNick: 'anna' }])
  await handleChatMessage(
    xml('message', { type, from, to: anna, id: 'm1' }, xml('body', {}, 'Привет'), ...delays),
    5000,
  )
  expect(messagesWith(from.split('/', 1)[0]!)).toMatchObject([{ ts }])
})

test('an edit that the room replays once more doesn’t bring its old words back', async () => {
  const { setContacts, setMucOccupant, addMessage } = useSession.getState()
  setContacts([{ jid: room, name: 'Клуб', kind: 'group', mucNick: 'anna' }])
  setMucOccupant(room, 'boris', true, `${boris}/phone`)
  const said = { id: 'm1', from: room, to: room, body: 'Счёт', ts: 1, mine: false, mucNick: 'boris' }
  addMessage({ ...said, encrypted: true, authenticatedSender: boris })
  plugTexts(({ attrs: { id = '' } }) =>
    Promise.resolve(encodeMessageAction({ v: 1, kind: 'edit', targetId: 'm1', body: id })),
  )
  for (const id of ['e1', 'e2', 'e1'])
    await handleChatMessage(
      xml('message', { type: 'groupchat', from: `${room}/boris`, to: anna, id }, ...sealed('x'), byRoom),
    )
  expect(messagesWith(room)).toMatchObject([{ body: 'e2' }])
})

test('an answer that the room replays before the text it quotes doesn’t keep a stranger’s words for that', async () => {
  useSession.getState().setContacts([{ jid: room, name: 'Клуб', kind: 'group', mucNick: 'anna' }])
  const replayed = (nick: string, id: string, ...children: Element[]) =>
    handleChatMessage(xml('message', { type: 'groupchat', from: `${room}/${nick}`, to: anna, id }, ...children, byRoom))
  await replayed('eva', 's1', xml('body', {}, 'Купите слона')) // what the room calls the text of somebody else
  await replayed('vera', 'm2', xml('body', {}, 'Согласна'), xml('reply', { xmlns: NS.REPLY, to: room, id: 's1' }))
  const answer = messagesWith(room).find(({ id }) => id === 'm2')
  expect([answer?.replyToId, answer?.replyToBody]).toEqual(['s1', undefined])
})

test('a stranger doesn’t learn that his text arrived or that an answer is being typed, until it is sent', async () => {
  const stranger = 'stranger@kavinta.test'
  const sent: string[] = []
  setXmpp({ send: (stanza: Element) => Promise.resolve(void sent.push(stanza.toString())) } as unknown as XmppClient)
  noteRosterLoaded()
  const arrives = (id: string) =>
    handleChatMessage(
      xml(
        'message',
        { type: 'chat', from: stranger, to: anna, id },
        xml('body', {}, id),
        xml('request', { xmlns: NS.RECEIPTS }),
      ),
    )
  await arrives('m1')
  await sendChatState(stranger, 'composing')
  await new Promise((resolve) => setTimeout(resolve))
  useSession.getState().addMessage({ id: 'own', from: anna, to: stranger, body: 'Кто это?', ts: 1, mine: true })
  await arrives('m2')
  await vi.waitFor(() => expect(sent).toHaveLength(1))
  expect(sent[0]).toContain('id="m2"')
})

test('a pile of marks, which would take the window for a minute, stays as low as any script needs', async () => {
  const pile = `е\u0308${'\u0301'.repeat(100_000)} é`
  await handleChatMessage(xml('message', { type: 'chat', from: boris, to: anna, id: 'm1' }, xml('body', {}, pile)))
  expect(messagesWith(boris)).toMatchObject([{ body: `е\u0308${'\u0301'.repeat(19)} é` }])
})

describe('what another own device wrote while a text is on its way here', () => {
  const here: ChatMessage = { id: 'here', from: anna, to: boris, body: 'Отсюда', ts: 0, mine: true, receipt: 'sending' }
  const writtenThere = () => {
    const address = { type: 'chat', from: `${anna}/2`, to: boris, id: 'there' }
    const there = xml('message', address, xml('body', {}, 'Оттуда'), originIdChild('there'))
    const copy = xml('sent', { xmlns: NS.CARBONS }, xml('forwarded', { xmlns: NS.FORWARD }, there))
    return xml('message', { from: anna, to: `${anna}/1` }, copy)
  }
  const receipts = () => messagesWith(boris).map(({ id, receipt }) => `${id} ${receipt}`)
  const { addMessage, updateReceipt } = useSession.getState()
  beforeEach(() => void addMessage({ ...here, ts: Date.now() - 50 }))

  test('is read without that text', async () => {
    await handleChatMessage(writtenThere())
    updateReceipt('here', 'sent', boris)
    updateReceipt('there', 'displayed', boris)
    expect(receipts()).toEqual(['there displayed', 'here sent'])
  })

  test('is read without that text, also when the keys were still closed as it came', async () => {
    const buffer = createLiveStanzaBuffer({} as XmppClient, () => true, handleChatMessage)
    buffer.defer(writtenThere())
    placeByConfirmation('here', boris)
    updateReceipt('here', 'sent', boris)
    await buffer.finish(true)
    updateReceipt('there', 'displayed', boris)
    expect(receipts()).toEqual(['there displayed', 'here sent'])
  })

  describe('and that text may have arrived before the program was closed', () => {
    beforeEach(async () => {
      const outbox = createTextOutbox({
        account: () => anna,
        online: () => false,
        transmit: () => Promise.resolve(),
        ensureBubble: () => {},
      })
      const disconnect = leavesAgain.connect(outbox.leavesAgain)
      outbox.enqueue({ id: 'here', to: boris, body: 'Отсюда', ts: 0, state: AT_ONCE, attempts: 0, wireAttempted: true })
      await handleChatMessage(writtenThere())
      return () => {
        disconnect()
        outbox.stop()
      }
    })

    test('isn’t read with that text', () => {
      updateReceipt('here', 'displayed', boris)
      expect(receipts()).toEqual(['here displayed', 'there sent'])
    })

    test('is read without it', () => {
      updateReceipt('here', 'delivered', boris)
      updateReceipt('there', 'displayed', boris)
      expect(receipts()).toEqual(['here delivered', 'there displayed'])
    })
  })
})

test('texts that waited for the keys stand above what was written meanwhile, in the order in which they came', async () => {
  const came = Date.now() - 5000
  const own = { from: anna, to: boris, mine: true, receipt: 'sent' } as const
  useSession.getState().addMessage({ ...own, id: 'own', body: 'Отсюда', ts: Date.now() })
  for (const id of ['b', 'a'])
    await handleChatMessage(xml('message', { type: 'chat', from: boris, to: anna, id }, xml('body', {}, id)), came)
  expect(messagesWith(boris).map(({ id }) => id)).toEqual(['b', 'a', 'own'])
})

test('an answer names whoever wrote the quoted words, not whom its sender names', async () => {
  const says = (id: string, ...children: Element[]) =>
    handleChatMessage(xml('message', { type: 'chat', from: boris, to: anna, id }, ...children))
  await says('m1', xml('body', {}, 'Отдам деньги'))
  await says('m2', xml('body', {}, 'Жду'), xml('reply', { xmlns: NS.REPLY, to: anna, id: 'm1' }))
  expect(messagesWith(boris)[1]).toMatchObject({ replyToFrom: boris, replyToBody: 'Отдам деньги' })
})

test('a heart and an edit that are ready before their text count once it is there', async () => {
  plug(control.isAuthenticated, () => true)
  plugTexts(({ attrs: { id = '' } }) =>
    Promise.resolve(
      id === 'm1' ? 'В шесть' : encodeMessageAction({ v: 1, kind: 'edit', targetId: 'm1', body: 'В семь' }),
    ),
  )
  const says = (id: string, ...children: Element[]) =>
    handleChatMessage(xml('message', { type: 'chat', from: `${boris}/phone`, to: anna, id }, ...children))
  await says('r1', xml('reactions', { xmlns: NS.REACTIONS, id: 'm1' }, xml('reaction', {}, '❤️')))
  await says('e1', ...sealed('x'))
  await says('m1', ...sealed('x'))
  expect(messagesWith(boris)).toMatchObject([{ body: 'В семь', reactions: { '❤️': [boris] } }])
})
