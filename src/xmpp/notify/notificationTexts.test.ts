import { expect, test } from 'vitest'
import { notificationText } from '@/xmpp/notify/notificationTexts'

test.each([
  [{ body: '  ' }, 'Новое сообщение'],
  [{ body: 'aesgcm://a.test/x.bin#00', mediaKind: 'image' }, '🖼 Фото'],
  [{ body: 'aesgcm://a.test/x.bin#00', mediaKind: 'file', fileName: 'план.pdf' }, '📎 план.pdf'],
  [{ body: 'I sent you an OMEMO encrypted message' }, 'Новое сообщение'],
  [{ body: 'я'.repeat(121) }, 'я'.repeat(120)],
  [{ body: '🔒 Сообщение пока не открылось.', omemoError: true }, 'Новое сообщение'],
] as const)('%j', (message, shown) => expect(notificationText(message)).toBe(shown))
