import fc from 'fast-check'
import { expect, test } from 'vitest'
import { highlightMatches } from '@/chat/list/highlightMatches'
import { parsePreviewText } from '@/chat/list/previewText'
import { searchableText } from '@/chat/list/messageSearch'
import { searchSnippet } from '@/chat/list/searchLoadedMessages'
import { parseContactCard } from '@/chat/text/contactCard'
import { linkifyText } from '@/chat/text/linkify'
import { withoutMarkPiles } from '@/core/incomingBounds'
import { exactLocalPartOf, isJidShaped } from '@/core/jid'
import { redactLogText } from '@/core/log/redaction'
import { cutFileName, sanitizeFileName } from '@/core/platform/safeFileName'
import type { ChatMessage } from '@/core/session/chatMessage'
import { messagePreviewText } from '@/core/session/messagePreview'
import { tries } from '@/core/testing/tries'
import { extractLink, titleFromShareText } from '@/media/share/shareIntake'
import { tagsFromFileName } from '@/music/tags/audioTags'
import { formatMarkdown } from '@/notes/reader/markdownBlocks'
import { noteSnippet } from '@/notes/text/noteSnippet'
import { noteOutline } from '@/notes/text/outline'
import { noteTags } from '@/notes/text/tags'
import { parseWikiLinks } from '@/notes/text/wikiLinks'
import { xml } from '@/xmpp/client/createXmppClient'
import { notificationText } from '@/xmpp/notify/notificationTexts'
import { messageMedia } from '@/xmpp/receiving/messageMedia'
import { parseReactions } from '@/xmpp/sending/reactions'
import { divideText } from '@/xmpp/sending/divideText'

const media = (text: string, name = '') =>
  messageMedia(xml('message', {}, xml('media', { name })), { text, encrypted: false, failed: false })

/** Whatever meets the words of others as they come. */
const readers: Record<string, (text: string) => unknown> = {
  linkifyText: (text) => linkifyText(text.slice(0, 20_000)), // a bubble draws no more at once
  withoutMarkPiles,
  parseContactCard,
  parsePreviewText,
  searchableText,
  highlightMatches: (text) => highlightMatches(text, 'нет'),
  searchSnippet: (text) => searchSnippet(text, text.length / 2, 5),
  messagePreviewText: (body) =>
    messagePreviewText({ id: '1', from: '', to: '', ts: 0, mine: false, body } as ChatMessage),
  notificationText: (body) => notificationText({ body }),
  'a subject': exactLocalPartOf,
  'a reaction': (text) =>
    parseReactions(xml('message', { from: 'a@b' }, xml('reactions', { id: '1' }, xml('reaction', {}, text)))),
  'a link': (text) => media(`https://a.test/${text}`),
  'a file’s name': (text) => media('https://a.test/x.zip', text),
  isJidShaped,
  redactLogText,
  cutFileName,
  sanitizeFileName,
  extractLink,
  titleFromShareText,
  tagsFromFileName,
  divideText,
  formatMarkdown,
  noteSnippet: (text) => noteSnippet(text, ['a']),
  noteOutline,
  noteTags,
  parseWikiLinks,
}

const pieces = [
  ...Array.from('a -.,\n\t/\\@#*_`~[(<"=:|1Я漢😀\u0301\u200d\u200f\u202e\u00a0\uFE0F'),
  ...'http:// xmpp:a@ a@b. [[a| ]( ![a](b **a <body> "pass":" aesgcm: .png &amp; 👨‍👩‍👧 е\u0301\u0302'.split(' '),
  'https://a.b ',
  '</body ',
  '- a\n',
  '> ',
  '📇 Контакт:',
  '\n\n',
  '  \n',
  '```\n',
  '| a ',
  'שלום ',
]
const piece = fc.constantFrom(...pieces)
/** One thing again and again, perhaps after and before others. */
const shape = fc.record({
  start: fc.constantFrom('', ...pieces),
  row: fc.array(piece, { minLength: 1, maxLength: 3 }),
  end: piece,
})

/** Where the time grows with the square, the short text tells: the long one would take hours. */
const LIMITS = [
  { length: 50_000, ms: 300 },
  { length: 1_000_000, ms: 5000 }, // a second, on a machine that does other things as well
]

function timeOf(read: (text: string) => unknown, text: string): number {
  const start = performance.now()
  read(text)
  return performance.now() - start
}

test('no text of a megabyte holds up the window', () => {
  fc.assert(
    fc.property(shape, ({ start, row, end }) => {
      const again = row.join('')
      for (const { length, ms } of LIMITS) {
        const text = start + again.repeat(length / again.length) + end
        // Three times in a row it is the text, and not the machine.
        const slow = Object.entries(readers).filter(([, read]) => [1, 2, 3].every(() => timeOf(read, text) > ms))
        expect(slow.map(([name]) => name)).toEqual([])
      }
    }),
    tries(5),
  )
})
