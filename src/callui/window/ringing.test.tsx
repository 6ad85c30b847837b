import { afterEach, expect, test, vi } from 'vitest'
import type { CallSession } from '@/calls/lifecycle/callSession'
import { ring } from '@/callui/window/ringing'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { useSession } from '@/core/session/sessionStore'
import { isScreenShown } from '@/xmpp/ports'

afterEach(() => {
  ring(undefined)
  delete window.tremzorchat
})

test('the system names who calls as the chats do, but not to those who see the screen', async () => {
  useSession.getState().setContacts([{ jid: 'boris@kavinta.test', name: 'boris' }])
  useChatPrefs.getState().setNickname('boris@kavinta.test', 'Брат')
  const notifyShow = vi.fn((_notice: { title: string; body: string }) => Promise.resolve({ ok: true }))
  window.tremzorchat = { platform: 'win32', notifyShow }
  const call = { peerJid: 'boris@kavinta.test', media: ['audio'], state: 'ringing', startedAt: 0 } as const
  const calls = (id: string): CallSession => ({ ...call, id, direction: 'incoming' })
  ring(calls('c1'))
  const hideScreen = isScreenShown.connect(() => true)
  ring(calls('c2'))
  hideScreen()
  await vi.waitFor(() => expect(notifyShow).toHaveBeenCalledTimes(2))
  expect(notifyShow.mock.calls.map(([{ body }]) => body)).toEqual(['Брат', 'Пока виден ваш экран, имя скрыто.'])
})
