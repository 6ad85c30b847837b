import fc from 'fast-check'
import { expect, test } from 'vitest'
import { concatBytes } from '@/core/bytes'
import { tries } from '@/core/testing/tries'
import { readAudioTags, tagsFromFileName } from '@/music/tags/audioTags'
import { danceStyleForGenre } from '@/music/tags/danceStyle'
import { parseGenreText } from '@/music/tags/genres'

const ascii = (text: string) => Uint8Array.from(text, (character) => character.charCodeAt(0))
const size = (bytes: number) => new Uint8Array([0, 0, bytes >> 7, bytes & 127])

const frame = (id: string, ...data: (string | number[])[]) => {
  const body = concatBytes(...data.map((part) => (typeof part === 'string' ? ascii(part) : new Uint8Array(part))))
  return concatBytes(ascii(id), size(body.length), new Uint8Array(2), body)
}
const head = (frames: Uint8Array[], flags = 0) => {
  const body = concatBytes(...frames)
  return concatBytes(ascii('ID3'), new Uint8Array([4, 0, flags]), size(body.length), body)
}
const tail = (title: string, genre: number) => {
  const bytes = new Uint8Array(128)
  bytes.set(ascii(`TAG${title}`))
  bytes[127] = genre
  return bytes
}

test('a song says who made it, and shows its cover', () => {
  const utf16 = [1, ...new Uint8Array(Uint16Array.from('Ёлка', (letter) => letter.charCodeAt(0)).buffer)]
  const picture = [0, ...ascii('png'), 0, 3, ...ascii('front'), 0, 7, 8, 9]
  const song = head([frame('TIT2', utf16), frame('TCON', [3], '(17)'), frame('APIC', picture), frame('APIC', picture)])
  expect(readAudioTags(concatBytes(song, new Uint8Array(300)))).toEqual({
    title: 'Ёлка',
    genre: 'Rock',
    cover: { mime: 'image/png', data: new Uint8Array([7, 8, 9]) },
  })
})

test('of two tags the one with a title counts', () => {
  const album = frame('TALB', [3], 'Album')
  expect(readAudioTags(concatBytes(head([album]), tail('Old', 7)))).toEqual({ title: 'Old', genre: 'Hip-Hop' })
  const titled = head([album, frame('TIT2', [3], 'New')])
  expect(readAudioTags(concatBytes(titled, tail('Old', 7)))).toEqual({ title: 'New', album: 'Album', genre: 'Hip-Hop' })
  expect(readAudioTags(concatBytes(head([frame('TIT2', [3], 'New')], 0x80), tail('Old', 255)))).toEqual({
    title: 'Old',
  })
})

test.each([
  ['Ãðóïïà êðîâè', 'Группа крови'],
  ['¨ëêà 2', 'Ёлка 2'],
  ['Sigur Rós', 'Sigur Rós'],
  ['Beyoncé', 'Beyoncé'],
])('the letters %s of an old tag mean %s', (letters, title) => {
  for (const song of [head([frame('TIT2', [0], letters)]), tail(letters, 255)])
    expect(readAudioTags(song)).toEqual({ title })
})

test('hostile tags are read without harm', () => {
  const song = head([frame('TIT2', [3], 'Title'), frame('APIC', [1]), frame('TCON', [2], '(17'), frame('TPE1', [0])])
  const hits = fc.array(fc.tuple(fc.nat(song.length - 1), fc.nat(255)), { maxLength: 6 })
  fc.assert(
    fc.property(fc.nat(song.length), hits, (length, damage) => {
      const bytes = song.slice(0, length)
      for (const [at, value] of damage) if (at < length) bytes[at] = value
      expect(typeof readAudioTags(bytes)).toBe('object')
    }),
    tries(200),
  )
})

test.each([
  ['(17)Rock', 'Rock'],
  ['17', 'Rock'],
  ['(200)', undefined],
  ['Jazz\0Blues', 'Jazz / Blues'],
])('genre %s', (text, genre) => expect(parseGenreText(text)).toBe(genre))

test.each([
  ['Some_Band_-_The_Song.mp3', 'Some Band', 'The Song'],
  ['Кино – Группа крови.flac', 'Кино', 'Группа крови'],
  ['a-b.mp3', '', 'a-b'],
  ['.mp3', '', '.mp3'],
])('file name %s', (name, artist, title) => expect(tagsFromFileName(name)).toEqual({ artist, title }))

test.each([
  ['Death Metal', 'metal'],
  ['Symphonic Rock', 'rock'],
  ['Drum&Bass', 'electro'],
  ['Trap', 'rap'],
  ['Trapped', undefined],
  ['Хип—хоп', 'rap'],
])('%s is danced as %s', (genre, style) => expect(danceStyleForGenre(genre)).toBe(style))
