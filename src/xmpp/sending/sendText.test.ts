import { afterEach, expect, test } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { getTextOutbox } from '@/xmpp/outbox/appTextOutbox'
import { sendChatMessage } from '@/xmpp/sending/sendText'

const boris = 'boris@kavinta.test'
const queued = () => getTextOutbox().items()

afterEach(() => {
  getTextOutbox().clear()
  useSession.getState().reset()
})

test('a long text goes as several messages, the quote with the first, and nothing comes between', async () => {
  useSession.getState().setOnline('anna@kavinta.test/1')
  const replyTo = { id: 'q', body: 'Что там?', from: boris }
  await Promise.all([sendChatMessage(boris, 'x'.repeat(45_000), { replyTo }), sendChatMessage(boris, 'Видишь?')])
  expect(queued().map(({ body, replyTo: quote }) => [body.length, quote?.id])).toEqual([
    [20_000, 'q'],
    [20_000, undefined],
    [5000, undefined],
    [7, undefined],
  ])
  expect(messagesWith(boris).map(({ id }) => id)).toEqual(queued().map(({ id }) => id))
})

test('what the program reads, and links to files, stay whole', async () => {
  useSession.getState().setOnline('anna@kavinta.test/1')
  const bodies = [
    `urn:tremzor:message-action:1\n${'x'.repeat(30_000)}`,
    `aesgcm://share.test/${'a'.repeat(30_000)}.png`,
  ]
  for (const body of bodies) await sendChatMessage(boris, body)
  expect(queued().map(({ body }) => body)).toEqual(bodies)
})

test('a text that would fill the queue is refused whole', async () => {
  useSession.getState().setOnline('anna@kavinta.test/1')
  await expect(sendChatMessage(boris, 'x'.repeat(400_001))).rejects.toThrow('Отправьте его файлом')
  expect(queued()).toEqual([])
})
