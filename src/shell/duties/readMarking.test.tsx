import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { contactOf } from '@/core/session/contactOf'
import { pushOverlay } from '@/look/overlay/overlayStack'
import { markReadWhileLooking } from '@/shell/duties/readMarking'
import { useShell } from '@/shell/main/shellStore'
import { setLocalJid } from '@/xmpp/client/sessionRuntime'
import { onIncomingMessage } from '@/xmpp/notify/notificationPolicy'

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
  const comes = () =>
    onIncomingMessage({ peerJid: boris, body: 'Привет', mine: false, fromArchive: false, inserted: true })
  await comes()
  expect(contactOf(boris)?.unread ?? 0).toBe(0)

  const element = document.body.appendChild(document.createElement('div'))
  const uncover = pushOverlay({ element, modal: true, keeps: () => false, dismiss() {} })
  await comes()
  expect(contactOf(boris)?.unread).toBe(1)
  uncover()
  await vi.waitFor(() => expect(contactOf(boris)?.unread).toBe(0))
})
