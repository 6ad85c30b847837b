import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { contactOf } from '@/core/session/contactOf'
import { pushOverlay } from '@/look/overlay/overlayStack'
import { markReadWhileLooking } from '@/shell/duties/readMarking'
import { useShell } from '@/shell/main/shellStore'
import { xml } from '@/xmpp/client/createXmppClient'
import { setLocalJid } from '@/xmpp/client/sessionRuntime'
import { handleChatMessage } from '@/xmpp/receiving/handleMessage'

const [anna, boris] = ['anna@a.test', 'boris@a.test']
afterEach(() => useSession.getState().reset())

test('what comes while a call or a dialog covers the chat is unread until the chat is free again', async () => {
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  onTestFinished(() => void vi.restoreAllMocks())
  setLocalJid(`${anna}/1`)
  useSession.getState().setOnline(`${anna}/1`)
  useSession.getState().setContacts([{ jid: boris, name: 'Борис' }])
  useShell.setState({ screen: 'chats' })
  markReadWhileLooking()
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
