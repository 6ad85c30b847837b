import { afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { NS } from '@/core/namespaces'
import { useSession } from '@/core/session/sessionStore'
import type { ChatMessage } from '@/core/session/chatMessage'
import { contactOf } from '@/core/session/contactOf'
import { messagesWith } from '@/core/session/storedMessages'
import { forgetStanding, noteStanding } from '@/core/session/standing'
import { pushOverlay } from '@/look/overlay/overlayStack'
import { markReadWhileLooking } from '@/shell/duties/readMarking'
import { useShell } from '@/shell/main/shellStore'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { expectRoomHistory } from '@/xmpp/archive/roomCatchUp'
import { setLocalJid, setXmpp } from '@/xmpp/client/sessionRuntime'
import { isChatOnScreen } from '@/xmpp/notify/chatVisibility'
import { handleChatMessage } from '@/xmpp/receiving/handleMessage'

const [anna, boris, room] = ['anna@a.test', 'boris@a.test', 'club@groups.a.test']
/** What those believe who hear of a change before the reading does. */
let seesBoris: boolean
beforeAll(() => {
  useSession.subscribe(({ jid, activeJid }) => (seesBoris = isChatOnScreen(jid, boris, activeJid)))
  markReadWhileLooking()
})
beforeEach(() => {
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  setLocalJid(`${anna}/1`)
  useSession.getState().setOnline(`${anna}/1`)
  useShell.setState({ screen: 'chats' })
})
afterEach(() => {
  vi.restoreAllMocks()
  useSession.getState().reset()
})

test('what comes while a call or a dialog covers the chat is unread until the chat is free again', async () => {
  useSession.getState().setContacts([{ jid: boris, name: 'Борис' }])
  useSession.getState().setActive(boris)
  const numbers = new Set<number | undefined>()
  onTestFinished(useSession.subscribe(() => numbers.add(contactOf(boris)?.unread)))
  const comes = (id: string) => {
    const text = xml('message', { type: 'chat', from: `${boris}/1`, to: anna, id }, xml('body', {}, 'Привет'))
    return handleChatMessage(text)
  }
  await comes('seen')
  expect([...numbers]).toEqual([0])

  const element = document.body.appendChild(document.createElement('div'))
  const uncover = pushOverlay({ element, modal: true, keeps: () => false, dismiss() {} })
  await comes('missed')
  expect(contactOf(boris)?.unread).toBe(1)
  uncover()
  await vi.waitFor(() => expect(contactOf(boris)?.unread).toBe(0))
})

test('whoever leaves a chat sees it no more, for whomever hears of it first', () => {
  useSession.getState().setContacts([{ jid: boris, name: 'Борис' }])
  useSession.getState().setActive(boris)
  expect(seesBoris).toBe(true)
  useSession.getState().setActive(null)
  expect(seesBoris).toBe(false)
})

test('of a group that was cleared, nothing counts as read that the room merely repeats', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { setContacts, clearChat, setActive, deleteMessageLocal } = useSession.getState()
  setContacts([{ jid: room, name: 'Клуб', kind: 'group', mucNick: 'anna', mucJoined: true }])
  const sent: string[] = []
  setXmpp({ send: (stanza: Element) => Promise.resolve(void sent.push(stanza.toString())) } as unknown as XmppClient)
  onTestFinished(() => setXmpp(null))
  const said = (id: string, ...more: Element[]) =>
    handleChatMessage(
      xml('message', { type: 'groupchat', from: `${room}/boris`, to: anna, id }, xml('body', {}, id), ...more),
    )
  await said('m1')
  clearChat(room)
  setActive(room)
  await said('m1', xml('delay', { xmlns: NS.DELAY, from: room, stamp: new Date().toISOString() }))
  await vi.advanceTimersByTimeAsync(1000)
  expect(sent.join()).not.toContain('id="m1"')
  await Promise.all([said('m2'), said('m3')])
  await vi.advanceTimersByTimeAsync(0) // he may turn away at once
  for (const id of ['m2', 'm3']) expect(sent.join()).toContain(`id="${id}"`) // each shows its readers
  deleteMessageLocal(room, messagesWith(room).at(-1)!)
  await vi.advanceTimersByTimeAsync(1000)
  expect(sent.at(-1)).toContain('id="m3"') // he has not read less since
})

test('whoever looks at a group while his line was gone for a moment has read each text of that moment', async () => {
  const dacha = 'dacha@groups.a.test'
  useSession.getState().setContacts([{ jid: dacha, name: 'Дача', kind: 'group', mucNick: 'anna', mucJoined: true }])
  useSession.getState().setActive(dacha)
  const sent: string[] = []
  setXmpp({ send: (stanza: Element) => Promise.resolve(void sent.push(stanza.toString())) } as unknown as XmppClient)
  onTestFinished(() => setXmpp(null))
  expectRoomHistory(dacha)
  // They are decrypted side by side.
  for (const [id, ago] of [
    ['m2', 1000],
    ['m1', 3000],
  ] as const) {
    const delay = xml('delay', { xmlns: NS.DELAY, from: dacha, stamp: new Date(Date.now() - ago).toISOString() })
    await handleChatMessage(
      xml('message', { type: 'groupchat', from: `${dacha}/boris`, to: anna, id }, xml('body', {}, id), delay),
    )
  }
  for (const id of ['m1', 'm2']) expect(sent.join()).toContain(`id="${id}"`)
})

test('whoever comes back to an open chat and leaves it at once keeps the number of what came meanwhile', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { setContacts, setActive } = useSession.getState()
  setContacts([{ jid: boris, name: 'Борис' }])
  setActive(boris)
  useShell.setState({ screen: 'rooms' })
  const text = xml('message', { type: 'chat', from: `${boris}/1`, to: anna, id: 'm' }, xml('body', {}, 'Привет'))
  await handleChatMessage(text)
  for (const [ms, unread] of [
    [300, 1],
    [700, 0],
  ] as const) {
    useShell.setState({ screen: 'chats' })
    await vi.advanceTimersByTimeAsync(ms)
    useShell.setState({ screen: 'rooms' })
    await vi.advanceTimersByTimeAsync(1000)
    expect(contactOf(boris)?.unread).toBe(unread)
  }
})

test('whoever reads further up has read what he saw, and the rest once he was at the end', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const yard = 'yard@groups.a.test'
  onTestFinished(() => forgetStanding(yard))
  useSession.getState().setContacts([{ jid: yard, name: 'Двор', kind: 'group', mucNick: 'anna', mucJoined: true }])
  const sent: string[] = []
  setXmpp({ send: (stanza: Element) => Promise.resolve(void sent.push(stanza.toString())) } as unknown as XmppClient)
  onTestFinished(() => setXmpp(null))
  const comes = async (id: string) => {
    const text = xml('message', { type: 'groupchat', from: `${yard}/boris`, to: anna, id }, xml('body', {}, id))
    await handleChatMessage(text)
    await vi.advanceTimersByTimeAsync(1000)
  }
  for (const id of ['m1', 'm2', 'm3']) await comes(id)

  // His view is still to come, then it shows two, and he is called away.
  let seen: ChatMessage | undefined
  noteStanding(yard, () => seen)
  useSession.getState().setActive(yard)
  await vi.advanceTimersByTimeAsync(1000)
  expect([contactOf(yard)?.unread, sent.join()]).toEqual([3, ''])
  seen = messagesWith(yard)[1]
  noteStanding(yard, () => seen)
  await vi.advanceTimersByTimeAsync(1000)
  await comes('late')
  useShell.setState({ screen: 'rooms' })
  useShell.setState({ screen: 'chats' })
  await vi.advanceTimersByTimeAsync(1000)
  expect(contactOf(yard)?.unread).toBe(2)
  expect(sent.join()).toContain('id="m2"')
  expect(sent.join()).not.toMatch(/id="(m3|late)"/)

  noteStanding(yard, 'end')
  await vi.advanceTimersByTimeAsync(0)
  expect(contactOf(yard)?.unread).toBe(0)
  expect(sent.join()).toContain('id="late"')
})
