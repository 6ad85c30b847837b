import { afterEach, expect, test } from 'vitest'
import { toastRoot } from '@/core/notify/toast'
import type { ChatMessage } from '@/core/session/chatMessage'
import { deletedNames } from '@/core/session/deletedHere'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { applyOwnChange, transmitChange } from '@/xmpp/actions/transmitChange'
import type { XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'
import { NoReadersYet } from '@/xmpp/outbox/outboxErrors'
import { AT_ONCE } from '@/xmpp/outbox/outboxItems'
import { encryption } from '@/xmpp/ports'
import { plug } from '@/xmpp/testing/plug'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'

afterEach(() => {
  setXmpp(null)
  useSession.getState().reset()
})

test.each<[string, Partial<ChatMessage>, hasNoDevices: boolean, outcome: unknown]>([
  ['was read without keys can’t be deleted, and the user is told', {}, true, undefined],
  ['went encrypted waits for his next device', { encrypted: true }, true, expect.any(NoReadersYet)],
  ['went while his server is silent waits for its answer', {}, false, expect.any(NoReadersYet)],
  ['may not have left yet waits', { receipt: 'failed' }, true, expect.any(NoReadersYet)],
])('with a friend who has no keys, what %s', async (_, sent, hasNoDevices, outcome) => {
  plug(encryption.canEncrypt, () => true)
  plug(encryption.hasNoDevices, () => hasNoDevices)
  plug(encryption.encryptMessage, () => Promise.resolve({ ok: false, reason: 'no_devices', message: '' }))
  setXmpp({} as XmppClient)
  useSession.getState().setOnline(`${anna}/1`)
  const text: ChatMessage = { id: 'm1', from: anna, to: boris, body: 'Привет', ts: 1, mine: true, encrypted: false }
  useSession.getState().addMessage({ ...text, receipt: 'sent', ...sent })
  const change = { kind: 'retract', targetId: 'm1' } as const
  const item = { id: 'rt1', to: boris, body: '', change, ts: 2, state: AT_ONCE, attempts: 0 }
  const failure = await transmitChange(item, () => Promise.resolve(true)).catch((error: unknown) => error)
  expect(failure).toEqual(outcome)
  expect(toastRoot().textContent).toContain(outcome ? '' : 'ушло без шифрования')
  expect(messagesWith(boris)).toHaveLength(1)
})

test('a new device that gets the history is told of a deletion also when the text was gone here before', () => {
  useSession.getState().setOnline(`${anna}/1`)
  const change = { kind: 'retract', targetId: 'm1' } as const
  applyOwnChange({ id: 'rt1', to: boris, body: '', change, ts: 2, state: AT_ONCE, attempts: 0 })
  expect(deletedNames(anna, boris)).toEqual(['me rt1'])
})
