import { afterAll, expect, test, vi } from 'vitest'
import type { ChatMessage } from '@/core/session/chatMessage'
import { idForOthers } from '@/core/session/storedMessages'
import { useSession } from '@/core/session/sessionStore'
import { moderateMessage } from '@/xmpp/actions/editAndRetract'
import type { Element, XmppClient } from '@/xmpp/client/createXmppClient'
import { setLocalJid, setXmpp } from '@/xmpp/client/sessionRuntime'

const anna = 'anna@kavinta.test'
const room = 'club@groups.kavinta.test'
const request = vi.fn((_iq: Element) => Promise.resolve())

afterAll(() => {
  setXmpp(null)
  setLocalJid(null)
  useSession.getState().reset()
})

test('what somebody in a group wrote to its moderator alone never stands for the text of another', async () => {
  setXmpp({ iqCaller: { request } } as unknown as XmppClient)
  setLocalJid(`${anna}/1`)
  useSession.getState().setOnline(`${anna}/1`)
  const said = { from: room, mine: false, encrypted: false, fromArchive: true as const }
  const open = {
    ...said,
    id: 'm1',
    to: room,
    mucNick: 'Боря',
    body: 'Всем',
    ts: 1,
    stanzaIds: [{ by: room, id: 'a1' }],
  }
  const whisper = {
    ...said,
    id: 'a1',
    to: anna,
    mucNick: 'Ева',
    body: 'Тебе',
    ts: 2,
    stanzaIds: [{ by: anna, id: 'w1' }],
  }
  const texts: ChatMessage[] = [open, whisper]
  for (const text of texts) useSession.getState().addMessage(text)

  await expect(moderateMessage(room, whisper)).rejects.toThrow('Это написано только вам')
  expect(request).not.toHaveBeenCalled()
  expect(idForOthers(room, whisper)).not.toBe('a1')
  await moderateMessage(room, open)
  expect(request.mock.calls[0]![0].getChild('moderate')!.attrs.id).toBe('a1')
})
