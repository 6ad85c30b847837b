import { expect, test } from 'vitest'
import { detectMediaKind } from '@/core/session/mediaKind'

test.each([
  ['aesgcm://a.test/x.bin#key', '', 'Poop-Note-1.webm', 'videonote'],
  ['https://a.test/stickers/1.png', 'image/png', '', 'sticker'],
  ['https://a.test/x', 'IMAGE/PNG', '', 'image'],
  ['https://a.test/x', 'video/mp4', 'poop.mp4', 'videonote'],
  ['https://a.test/x.JPEG?size=1', '', '', 'image'],
  ['https://a.test/x.jpeg.html', '', '', 'text'],
  ['https://a.test/voice-17.webm', '', '', 'audio'],
  ['aesgcm://a.test/1', '', 'voice-17.m4a', 'audio'],
  ['https://a.test/voice-17.webm?x=1', '', '', 'audio'],
  ['https://a.test/film.webm?voice-1', '', '', 'video'],
  ['https://a.test/film.webm', '', '', 'video'],
  ['AESGCM://a.test/unknown#a.png', '', '', 'file'],
  ['https://a.test/book.docx', '', '', 'file'],
  ['https://a.test/', '', '', 'text'],
])('%s %s %s: %s', (url, mime, name, kind) => expect(detectMediaKind(url, mime, name)).toBe(kind))

test('a text of a megabyte takes no time', () => {
  expect(detectMediaKind(`aesgcm://x/${'voice-'.repeat(170_000)}`)).toBe('file')
})
