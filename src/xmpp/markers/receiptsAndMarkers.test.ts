import { afterEach, beforeEach, expect, test } from 'vitest'
import { NS } from '@/core/namespaces'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'
import { applyPendingMds } from '@/xmpp/markers/displayedSync'
import { handleReceiptOrMarker, markChatDisplayed } from '@/xmpp/markers/receiptsAndMarkers'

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
