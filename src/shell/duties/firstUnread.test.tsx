import { act } from 'react'
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { MessageList } from '@/chat/messages/MessageList'
import { openChat } from '@/chat/openChat'
import { resetAccountState } from '@/xmpp/session/accountReset'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { makeId } from '@/core/ids'
import { conversationKey } from '@/core/jid'
import { contactOf } from '@/core/session/contactOf'
import { NS } from '@/core/namespaces'
import { useSession } from '@/core/session/sessionStore'
import { mount } from '@/look/testing/mount'
import { markReadWhileLooking } from '@/shell/duties/readMarking'
import { useShell } from '@/shell/main/shellStore'
import { catchUpArchive } from '@/xmpp/archive/archiveCatchUp'
import { xml } from '@/xmpp/client/createXmppClient'
import { setLocalJid, setXmpp } from '@/xmpp/client/sessionRuntime'
import { handleChatMessage } from '@/xmpp/receiving/handleMessage'
import { fakeArchive, type FakeArchive } from '@/xmpp/testing/archive'

const [anna, boris, vera] = ['anna@a.test', 'boris@a.test', 'vera@a.test']
let archive: FakeArchive
let unmount = () => {}

beforeAll(markReadWhileLooking)
beforeEach(() => {
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  archive = fakeArchive()
  setXmpp(archive.client)
  setLocalJid(`${anna}/1`)
  useSession.getState().setOnline(`${anna}/1`)
  useSession.getState().setContacts([
    { jid: boris, name: 'Борис', mamLoaded: true },
    { jid: vera, name: 'Вера', mamLoaded: true },
  ])
  useShell.setState({ screen: 'chats' })
})
afterEach(() => {
  unmount()
  vi.restoreAllMocks()
  setXmpp(null)
  useSession.getState().reset()
  resetAccountState()
  useChatPrefs.setState(useChatPrefs.getInitialState())
  localStorage.clear()
})

const text = (id: string) => xml('message', { type: 'chat', from: `${boris}/1`, to: anna, id }, xml('body', {}, id))
const say = (from: number, to: number) => {
  for (let n = from; n <= to; n++) archive.messages.push(text(`m${n}`))
}

function Chat({ peer }: { peer: string }) {
  const messages = useSession((session) => session.messages[conversationKey(anna, peer)])
  return <MessageList messages={messages ?? []} peerJid={peer} peerName={peer} />
}
async function comeTo(...peers: string[]): Promise<void> {
  for (const peer of peers) {
    unmount()
    act(() => void openChat(peer))
    unmount = mount(<Chat peer={peer} />)
    await act(async () => {}) // he sees it
  }
}
const firstUnread = () => document.querySelector<HTMLElement>('.msgs-unread + .msg')?.dataset.msgId

const own = () => ({ id: makeId('m'), from: anna, to: boris, body: 'own', mine: true, ts: Date.now() })

test.each<[string, () => unknown]>([
  ['nothing else happens', () => {}],
  ['a text comes', () => handleChatMessage(text('live'))],
  ['the user writes', () => useSession.getState().addMessage(own())],
  ['the user looks into another chat', () => comeTo(vera, boris)],
])(
  'whoever opens a chat before the archive tells what came sees where that begins, also when %s',
  async (_, happens) => {
    say(1, 3)
    await act(catchUpArchive)
    await comeTo(boris, vera, boris)
    expect(firstUnread()).toBeUndefined()
    say(4, 70)
    await act(async () => happens())
    await act(catchUpArchive)
    expect(firstUnread()).toBe('m4')
    expect(contactOf(boris)?.unread).toBe(0)
  },
)

test.each([
  ['m60', 'm61'],
  ['m70', undefined],
])('what he had read on another device, up to %s, lies above the line', async (read, first) => {
  say(1, 3)
  await act(catchUpArchive)
  await comeTo(boris)
  vi.spyOn(document, 'hasFocus').mockReturnValue(false)
  say(4, 70)
  const mark = xml('displayed', { xmlns: NS.CHAT_MARKERS, id: read })
  archive.messages.push(xml('message', { type: 'chat', from: `${anna}/phone`, to: boris }, mark))
  await act(catchUpArchive)
  expect(firstUnread()).toBe(first)
})

test('whoever presses the open chat once more, or its notification, keeps his line when the next text comes', async () => {
  say(1, 3)
  await act(catchUpArchive)
  await comeTo(boris, vera)
  say(4, 20)
  await act(catchUpArchive)
  await comeTo(boris)
  act(() => void openChat(boris))
  await act(async () => handleChatMessage(text('live')))
  expect(firstUnread()).toBe('m4')

  vi.spyOn(document, 'hasFocus').mockReturnValue(false)
  for (const id of ['away1', 'away2', 'away3']) await act(async () => handleChatMessage(text(id)))
  expect(contactOf(boris)?.unread).toBeGreaterThan(0)
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  act(() => void openChat(boris))
  await act(async () => handleChatMessage(text('back')))
  expect(firstUnread()).toBe('m4')
})
