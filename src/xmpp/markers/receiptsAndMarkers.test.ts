import { afterEach, beforeEach, expect, test } from 'vitest'
import { NS } from '@/core/namespaces'
import { noteOpening } from '@/core/places/messagePlaces'
import { findContact } from '@/core/session/contactList'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'
import { applyPendingMds } from '@/xmpp/markers/displayedSync'
import { handleReceiptOrMarker, markChatDisplayed } from '@/xmpp/markers/receiptsAndMarkers'
import { tellHowFarRead } from '@/xmpp/markers/tellHowFarRead'

afterEach(() => setXmpp(null))

test('a read mark goes out once over each connection: a dead line may have lost it', async () => {
  const told: Element[] = []
  const looks = () => markChatDisplayed('club@groups.a.test', ['m1'], { group: true })
  await looks()
  for (const connection of [1, 2]) {
    setXmpp({ send: (mark: Element) => Promise.resolve(void told.push(mark)) } as unknown as XmppClient)
    await looks()
    await looks()
    expect(told).toHaveLength(connection)
  }
})

const [ANNA, BORIS] = ['anna@a.test', 'boris@a.test']
const unread = () => findContact(useSession.getState().contacts, BORIS)?.unread
const comes = (n: number) => {
  const message = { id: `m${n}`, from: BORIS, to: ANNA, body: `${n}`, mine: false, ts: 1000 * n }
  useSession.getState().addMessage(message)
}
/** The user's phone says how far he has read. */
const readOnPhone = (id: string) =>
  handleReceiptOrMarker(
    xml('message', { from: `${ANNA}/phone`, to: BORIS }, xml('displayed', { xmlns: NS.CHAT_MARKERS, id })),
    { carbonSent: true, meBare: ANNA },
  )

beforeEach(() => {
  useSession.getState().reset()
  useSession.getState().setOnline(`${ANNA}/1`)
  useSession.getState().setContacts([{ jid: BORIS, name: 'Борис' }])
})

test('a read mark that was held up leaves what came after it unread', () => {
  for (const n of [1, 2, 3, 4, 5]) comes(n)
  readOnPhone('m2')
  expect(unread()).toBe(3)
  readOnPhone('m1')
  expect(unread()).toBe(3)
})

test('a read mark that comes before its text counts once the text is there', () => {
  readOnPhone('m8')
  for (const n of [1, 2, 3, 4, 5, 6, 7, 8, 9]) comes(n)
  applyPendingMds()
  expect(unread()).toBe(1)
})

test('whoever read a night’s texts in a group has read them all, also where his mark overtakes them', async () => {
  const group = 'family@groups.a.test'
  useSession.getState().setContacts([{ jid: group, name: 'Семья', kind: 'group', mucNick: 'anna' }])
  const says = (id: string) => {
    const opened = noteOpening(group, 1)
    return () => {
      opened()
      useSession.getState().addMessage({ id, from: ANNA, to: group, body: id, mine: true, ts: 1000 * Number(id) })
    }
  }
  const reads = (id: string) =>
    handleReceiptOrMarker(
      xml(
        'message',
        { from: `${group}/boris`, to: ANNA, type: 'groupchat' },
        xml('displayed', { xmlns: NS.CHAT_MARKERS, id }),
      ),
      { carbonSent: false, meBare: ANNA },
    )
  says('1')()
  reads('1')
  const night = [says('2'), says('3')]
  reads('3')
  for (const opens of night) opens()
  await Promise.resolve()
  expect(messagesWith(group).map(({ readBy }) => readBy?.join())).toEqual(['boris', 'boris', 'boris'])
})

test('a missed call that was seen on one device is seen on the others, and its caller hears nothing of it', () => {
  const told: Element[] = []
  setXmpp({ send: (mark: Element) => Promise.resolve(void told.push(mark)) } as unknown as XmppClient)
  const clara = 'clara@a.test'
  useSession.getState().setContacts([{ jid: clara, name: 'Клара' }])
  const missed = { id: 'callev-1', from: clara, to: ANNA, body: 'Звонок', mine: false, ts: 1000 }
  useSession.getState().addMessage({ ...missed, callEvent: 'missed' })
  tellHowFarRead(clara)
  tellHowFarRead(clara)
  expect(told.map(({ attrs }) => attrs.to)).toEqual([ANNA])
  told[0]!.attrs.from = `${ANNA}/phone`
  expect(contactOf(clara)?.unread).toBe(1)
  handleReceiptOrMarker(told[0]!, { carbonSent: false, meBare: ANNA })
  expect(contactOf(clara)?.unread).toBe(0)
})
