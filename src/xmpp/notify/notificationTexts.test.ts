import { expect, test } from 'vitest'
import { countsAsUnread } from '@/xmpp/notify/notificationPolicy'
import { notificationText } from '@/xmpp/notify/notificationTexts'

test.each([
  [{ body: '  ' }, 'Новое сообщение'],
  [{ body: 'aesgcm://a.test/x.bin#00', mediaKind: 'image' }, '🖼 Фото'],
  [{ body: 'aesgcm://a.test/x.bin#00', mediaKind: 'file', fileName: 'план.pdf' }, '📎 план.pdf'],
  [{ body: 'I sent you an OMEMO encrypted message' }, 'Новое сообщение'],
  [{ body: 'я'.repeat(121) }, 'я'.repeat(120)],
  [{ body: '🔒 Сообщение пока не открылось.', omemoError: true }, 'Новое сообщение'],
] as const)('%j', (message, shown) => expect(notificationText(message)).toBe(shown))

test('what was read, by time or by id, is not unread', () => {
  const message = { id: 'm1', mine: false, ts: 5, stanzaIds: [{ by: 'a', id: 's1' }] }
  expect(countsAsUnread(message, {})).toBe(true)
  expect(countsAsUnread(message, { readUpToTs: 4, readUpToId: 'm0' })).toBe(true)
  for (const read of [{ readUpToTs: 5 }, { readUpToId: 'm1' }, { readUpToId: 's1' }])
    expect(countsAsUnread(message, read)).toBe(false)
  expect(countsAsUnread({ ...message, mine: true }, {})).toBe(false)
})
