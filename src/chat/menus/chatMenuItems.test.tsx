import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { useChatScreen } from '@/chat/chatScreenStore'
import { chatContextMenuItems } from '@/chat/menus/chatMenuItems'
import { deleteChat } from '@/chat/menus/clearChats'
import { toastRoot } from '@/core/notify/toast'
import { useSession } from '@/core/session/sessionStore'
import { shareContact } from '@/chat/menus/shareContact'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { cancelSignalQueue } from '@/crypto/signalmode/signalQueue'
import { sendChatMessage } from '@/xmpp/sending/sendText'

vi.mock('@/crypto/signalmode/signalQueue', { spy: true })
vi.mock('@/xmpp/sending/sendText', { spy: true })

beforeEach(() => {
  useSession.setState({ jid: 'me@x.y/phone', conn: 'online' })
  useSession.getState().setContacts([
    { jid: 'me@x.y', name: 'Избранное' },
    { jid: 'anna@x.y', name: 'Анна', subscription: 'both' },
    { jid: 'stranger@x.y', name: 'Кто-то' },
    { jid: 'home@groups.x.y', name: 'Дом', kind: 'group' },
  ])
})
afterEach(() => useSession.getState().reset())

const item = (jid: string, id: string) => chatContextMenuItems(jid).find((entry) => entry.id === id)

it('offers only what makes sense for the chat', () => {
  const special = ['omemo-devices', 'share-contact', 'delete']
  const offered = (jid: string) => special.filter((id) => item(jid, id))
  expect(offered('Anna@x.y')).toEqual(special)
  expect(offered('home@groups.x.y')).toEqual(['delete'])
  expect(offered('me@x.y')).toEqual([])
  expect(item('me@x.y', 'rename')?.label).toBe('Переименовать (локально)')
})

it('shares somebody without the name that he has only here, and tells who got whom', async () => {
  const send = vi.mocked(sendChatMessage).mockResolvedValueOnce('queued').mockResolvedValue('sent')
  useChatPrefs.getState().setNickname('anna@x.y', 'Анна-зануда')
  await shareContact('anna@x.y', 'home@groups.x.y')
  expect(send).toHaveBeenCalledWith('home@groups.x.y', 'Контакт: anna\nxmpp:anna@x.y', expect.anything())
  const told = () => toastRoot().querySelector('.toast:last-child .toast-text')?.textContent
  expect(told()).toBe('Контакт «Анна-зануда» – уйдёт, когда будет связь')
  await shareContact('anna@x.y', 'home@groups.x.y')
  expect(told()).toBe('Контакт «Анна-зануда» отправлен: Дом')
})

it('leaves the contacts alone unless the chat is with a stranger', () => {
  const asked = ['anna@x.y', 'stranger@x.y', 'home@groups.x.y'].map((jid) => {
    item(jid, 'delete')?.onClick()
    return useChatScreen.getState().deleteRequest
  })
  expect(asked).toEqual([
    { peer: 'anna@x.y', room: false, unroster: false },
    { peer: 'stranger@x.y', room: false, unroster: true },
    { peer: 'home@groups.x.y', room: true, unroster: false },
  ])
})

it('deletes nothing for another account, nor before the queue is empty', async () => {
  const request = { peer: 'anna@x.y', room: false, unroster: false }
  const isThere = () => useSession.getState().contacts.some(({ jid }) => jid === 'anna@x.y')
  const queue = vi.mocked(cancelSignalQueue).mockResolvedValue(false)
  await deleteChat(request)
  expect(isThere()).toBe(true)

  queue.mockImplementation(() => {
    useSession.setState({ jid: 'other@x.y' })
    return Promise.resolve(true)
  })
  await deleteChat(request)
  expect(isThere()).toBe(true)

  useSession.setState({ jid: 'me@x.y/tablet' })
  queue.mockResolvedValue(true)
  await deleteChat(request)
  expect(isThere()).toBe(false)
})
