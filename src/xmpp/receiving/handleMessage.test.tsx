import { afterEach, beforeEach, expect, test } from 'vitest'
import type { ChatMessage } from '@/core/session/chatMessage'
import { messagesWith } from '@/core/session/storedMessages'
import { useSession } from '@/core/session/sessionStore'
import { xml } from '@/xmpp/client/createXmppClient'
import { setLocalJid } from '@/xmpp/client/sessionRuntime'
import { handleChatMessage } from '@/xmpp/receiving/handleMessage'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'

beforeEach(() => {
  useSession.getState().reset()
  useSession.getState().setOnline(`${anna}/1`)
  setLocalJid(`${anna}/1`)
})
afterEach(() => {
  useSession.getState().reset()
  setLocalJid(null)
})

test.each([
  ['not-acceptable', 'sent', 'failed'],
  ['not-acceptable', 'delivered', 'delivered'],
  // Only one of its devices went away: the archive has the text for it.
  ['recipient-unavailable', 'sent', 'sent'],
] as const)('a text that comes back with "%s" after it was %s is %s', async (condition, before, after) => {
  const own: ChatMessage = { id: 'm1', from: anna, to: boris, body: 'Привет', ts: 1, mine: true, receipt: before }
  useSession.getState().addMessage(own)
  const reason = xml(condition, { xmlns: 'urn:ietf:params:xml:ns:xmpp-stanzas' })
  await handleChatMessage(xml('message', { type: 'error', from: boris, id: 'm1' }, xml('error', {}, reason)))
  expect(messagesWith(boris)).toMatchObject([{ receipt: after }])
})
