import { expect, test, vi } from 'vitest'
import { ForwardMenu } from '@/chat/actions/ForwardMenu'
import { MessageMenu } from '@/chat/actions/MessageMenu'
import { conversationKey } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { mount } from '@/look/testing/mount'
import { sendChatMessage } from '@/xmpp/sending/sendText'

vi.mock('@/xmpp/sending/sendText', () => ({ sendChatMessage: vi.fn(async () => 'sent') }))

test('a text is copied and forwarded as its author has corrected it while the menu was open', async () => {
  const [anna, boris, clara] = ['anna@kavinta.test', 'boris@kavinta.test', 'clara@kavinta.test']
  const message = { id: 'm1', from: boris, to: anna, body: 'код 1122', ts: 1, mine: false }
  const hear = (body: string) =>
    useSession.setState({ messages: { [conversationKey(anna, boris)]: [{ ...message, body }] } })
  useSession.getState().setOnline(anna)
  useSession.setState({ contacts: [boris, clara].map((jid) => ({ jid, name: jid, subscription: 'both' })) as never })
  hear(message.body)
  const writeText = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  const none = () => {}
  const then = { onSelect: none, onForward: none, onMoreReactions: none, onClose: none }
  const press = (label: string) =>
    [...document.querySelectorAll<HTMLElement>('[role="menuitem"]')]
      .find((item) => item.textContent?.includes(label))!
      .click()
  const at = { x: 0, y: 0 }
  const closeMenu = mount(<MessageMenu peer={boris} isRoom={false} message={message} at={at} {...then} />)
  hear('код 2211')
  press('Копировать')
  closeMenu()
  const closeForward = mount(<ForwardMenu peer={boris} peerName="Борис" message={message} at={at} onClose={none} />)
  press(clara)
  closeForward()
  expect(writeText).toHaveBeenCalledWith('код 2211')
  expect(sendChatMessage).toHaveBeenCalledWith(clara, expect.stringContaining('код 2211'), expect.anything())
})
