import { expect, test } from 'vitest'
import type { OutboxItem } from '@/xmpp/outbox/outboxItems'
import { ownMessageRecord } from '@/xmpp/sending/ownMessages'

const [anna, boris] = ['anna@kavinta.test', 'boris@kavinta.test']

test.each([
  ['Посмотри отчёт.pdf', 'text'],
  ['nice sticker', 'text'],
  ['https://example.test/cat.png', 'image'],
])('the own bubble of "%s" is what the other side sees: %s', (body, mediaKind) => {
  expect(ownMessageRecord(anna, { id: 'm', to: boris, body } as OutboxItem, 'sending').mediaKind).toBe(mediaKind)
})
