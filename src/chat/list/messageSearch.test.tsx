import { renderToStaticMarkup } from 'react-dom/server'
import { expect, it } from 'vitest'
import { highlightMatches } from '@/chat/list/highlightMatches'
import { messageMatchesQuery } from '@/chat/list/messageSearch'
import type { ChatMessage } from '@/core/session/chatMessage'

const message = (fields: Partial<ChatMessage>): ChatMessage => ({
  id: 'm',
  from: 'anna@x.y',
  to: 'me@x.y',
  body: '',
  ts: 1,
  mine: false,
  ...fields,
})

const link = 'aesgcm://share.x.y/abc/photo.jpg#0011'

it.each<[string, Partial<ChatMessage>, string, boolean]>([
  ['any case and any run of spaces', { body: 'Встретимся у   Большого\nкамня' }, ' большого  КАМНЯ ', true],
  ['no empty query', { body: 'текст' }, '  ', false],
  [
    'an attachment by its name',
    { body: link, mediaUrl: link, mediaKind: 'file', fileName: 'Смета.pdf' },
    'смета',
    true,
  ],
  [
    'no attachment by its link',
    { body: link, mediaUrl: link, mediaKind: 'file', fileName: 'Смета.pdf' },
    'share',
    false,
  ],
  ['no web link of a picture', { body: 'https://x.y/кот.png', mediaKind: 'image' }, 'кот', false],
  ['a web link in a text', { body: 'см. https://x.y/кот', mediaKind: 'text' }, 'кот', true],
  ['nothing deleted', { body: 'Сообщение удалено', retracted: true }, 'сообщение', false],
  ['nothing unread', { body: 'x', omemoError: true }, 'x', false],
])('finds %s', (_what, fields, query, found) => {
  expect(messageMatchesQuery(message(fields), query)).toBe(found)
})

it('marks every hit in the letters of the text', () => {
  const html = renderToStaticMarkup(highlightMatches('Кот и котёнок', ' кот '))
  expect(html).toBe('<mark>Кот</mark> и <mark>кот</mark>ёнок')
  expect(highlightMatches('Кот', '')).toBe('Кот')
})
