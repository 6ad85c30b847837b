import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { NS } from '@/core/namespaces'
import { CLOSED_HINTS } from '@/core/protocol/omemoElements'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { xml, type Element, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'
import { applyPendingMds, handleMdsEvent } from '@/xmpp/markers/displayedSync'
import { handleReceiptOrMarker } from '@/xmpp/markers/receiptsAndMarkers'
import { tellHowFarRead, tellWhatWasRead } from '@/xmpp/markers/tellHowFarRead'

const [anna, room] = ['anna@a.test', 'club@groups.a.test']
const session = () => useSession.getState()
const comes = (n: number, closed?: { omemoError: true; body: string }) => {
  const stanzaIds = [{ by: room, id: `entry${n}` }]
  const text = { from: room, to: room, mucNick: 'Боря', body: `${n}`, mine: false, ts: n * 1000, place: n * 1000 }
  session().addMessage({ ...text, id: `m${n}`, stanzaIds, ...closed })
}

/** How far the user's devices are told that he has read, one after the other. */
const published: string[] = []
const request = (iq: Element) => {
  const item = iq.getChild('pubsub')?.getChild('publish')?.getChild('item')
  const mark = item?.getChild('displayed')?.getChild('stanza-id')?.attrs.id
  if (mark) published.push(mark)
  return Promise.resolve(xml('iq', { type: 'result' }))
}
/** What the group hears. */
const marks: Element[] = []
const client = {
  send: (mark: Element) => Promise.resolve(void marks.push(mark)),
  iqCaller: { request },
} as unknown as XmppClient
function phoneReadsUpTo(n: number): void {
  const mark = xml(
    'displayed',
    { xmlns: NS.MDS_DISPLAYED },
    xml('stanza-id', { xmlns: NS.SID, id: `entry${n}`, by: room }),
  )
  const items = xml('items', { node: NS.MDS_DISPLAYED }, xml('item', { id: room }, mark))
  const event = xml('event', { xmlns: 'http://jabber.org/protocol/pubsub#event' }, items)
  handleMdsEvent(xml('message', { from: anna }, event))
}

beforeEach(() => {
  published.length = 0
  marks.length = 0
  localStorage.clear() // what one test deletes comes again in the next
  setXmpp(client)
  session().setOnline(`${anna}/laptop`)
  session().setContacts([{ jid: room, name: 'Клуб', kind: 'group', mucJoined: true }])
  comes(1)
})
afterEach(() => {
  setXmpp(null)
  session().reset()
})

test('what was read without a line never takes the place of what the phone has read since', async () => {
  session().setReconnecting()
  tellHowFarRead(room)
  await expect.poll(() => localStorage.getItem(`tremzorchat-read-untold:${anna}`)).toContain('entry1')
  session().setOnline(`${anna}/laptop`)
  session().setMucJoined(room, true)
  phoneReadsUpTo(3) // those texts aren't here yet
  tellWhatWasRead()
  await new Promise((resolve) => setTimeout(resolve))
  expect(published).toEqual([])
  for (const n of [2, 3, 4]) comes(n)
  applyPendingMds()
  expect(contactOf(room)?.unread).toBe(1)
  session().deleteMessageLocal(room, messagesWith(room)[0]!) // nobody can tell any more which of them is older
  tellWhatWasRead()
  await new Promise((resolve) => setTimeout(resolve))
  expect(published).toEqual([])
})

test('whoever looks at the group before its missed texts are here sets the phone’s mark back for a moment only', async () => {
  phoneReadsUpTo(7)
  tellHowFarRead(room)
  await expect.poll(() => published).toEqual(['entry1'])
  phoneReadsUpTo(1) // the server tells what was published
  for (const n of [6, 7]) comes(n)
  applyPendingMds()
  await expect.poll(() => published).toEqual(['entry1', 'entry7'])
  expect(contactOf(room)?.unread).toBe(0)
})

test('what was read without a line is told later also where the storage is full', async () => {
  const full = vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
    throw new Error('full')
  })
  session().setReconnecting()
  tellHowFarRead(room)
  await vi.waitFor(() => expect(full).toHaveBeenCalledWith(`tremzorchat-read-untold:${anna}`, expect.anything()))
  session().setOnline(`${anna}/laptop`)
  session().setMucJoined(room, true)
  tellWhatWasRead()
  await expect.poll(() => published).toEqual(['entry1'])
  full.mockRestore()
})

test('what was read without a line right before an update is told after it', async () => {
  for (const n of [2, 3]) comes(n)
  phoneReadsUpTo(2)
  localStorage.setItem(`tremzorchat-read-untold:${anna}`, `{"${room}":{"id":"entry3","stanzaId":"entry3"}}`)
  tellWhatWasRead()
  await expect.poll(() => published).toEqual(['entry3'])
})

test('of what was taken back nobody tells that it was read: the phone may never get it', async () => {
  for (const n of [8, 9]) comes(n)
  session().markMessageRetracted(room, messagesWith(room).at(-1)!)
  tellHowFarRead(room)
  await expect.poll(() => published).toEqual(['entry8'])
})

test('when the last text that was read is taken back, the one before it is told: the phone may never get the other', async () => {
  for (const n of [8, 9]) comes(n)
  tellHowFarRead(room)
  await expect.poll(() => published).toEqual(['entry9'])
  session().markMessageRetracted(room, messagesWith(room).at(-1)!)
  tellHowFarRead(room)
  await expect.poll(() => published).toEqual(['entry9', 'entry8'])
})

test('what a new computer can’t open stays unread on the phone until it is read there, for a week', async () => {
  const daysAgo = (days: number) => useChatPrefs.getState().patch(anna, { since: Date.now() - days * 24 * 3_600_000 })
  const closed = { omemoError: true, body: CLOSED_HINTS.deviceUnconfirmed } as const
  daysAgo(1)
  session().setContacts([{ jid: room, name: 'Клуб', kind: 'group', mucJoined: true, mucNick: 'Аня' }])
  comes(21)
  phoneReadsUpTo(21)
  for (const n of [22, 23]) comes(n, closed)
  comes(24)
  tellHowFarRead(room)
  await expect.poll(() => marks.length).toBe(1) // the group hears that its text was read
  marks[0]!.attrs.from = `${room}/Аня`
  handleReceiptOrMarker(marks[0]!, { carbonSent: false, meBare: anna }) // and so does the phone
  expect(contactOf(room)?.unread).toBe(3)

  phoneReadsUpTo(24)
  comes(25)
  tellHowFarRead(room)
  await expect.poll(() => published).toEqual(['entry25'])
  comes(26, closed)
  comes(27)
  tellHowFarRead(room)
  await expect.poll(() => marks.length).toBe(3)
  daysAgo(8)
  comes(28)
  tellHowFarRead(room)
  await expect.poll(() => published).toEqual(['entry25', 'entry28'])
})
