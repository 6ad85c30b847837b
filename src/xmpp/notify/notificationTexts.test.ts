import { expect, test } from 'vitest'
import { countsAsUnread } from '@/xmpp/notify/notificationPolicy'
import { notificationText } from '@/xmpp/notify/notificationTexts'

test.each([
  ['  ', 'Новое сообщение'],
  ['aesgcm://a.test/x.JPG#00', 'Фото'],
  ['aesgcm://a.test/x.opus#00', 'Голосовое сообщение'],
  ['aesgcm://a.test/x.bin#00', 'Файл'],
  ['I sent you an OMEMO encrypted message', 'Новое сообщение'],
  ['я'.repeat(121), 'я'.repeat(120)],
  ['🔒 Сообщение пока не открылось.', 'Новое сообщение', true],
])('%j', (text, shown, omemoError = false) => expect(notificationText(text, omemoError)).toBe(shown))

test('what was read, by time or by id, is not unread', () => {
  const message = { id: 'm1', mine: false, ts: 5, stanzaIds: [{ by: 'a', id: 's1' }] }
  expect(countsAsUnread(message, {})).toBe(true)
  expect(countsAsUnread(message, { readUpToTs: 4, readUpToId: 'm0' })).toBe(true)
  for (const read of [{ readUpToTs: 5 }, { readUpToId: 'm1' }, { readUpToId: 's1' }])
    expect(countsAsUnread(message, read)).toBe(false)
  expect(countsAsUnread({ ...message, mine: true }, {})).toBe(false)
})
