import fc from 'fast-check'
import { expect, test } from 'vitest'
import type { MusicState, MusicTrack } from '@/cabins/musicRoomSnapshot'
import { NS } from '@/core/namespaces'
import { tries } from '@/core/testing/tries'
import { encodeMusicPayload, fitsMusicMessage } from '@/music/wire/encodeMusic'
import { MUSIC_COMMAND_OPS, type MusicMessage } from '@/music/wire/musicMessage'
import { parseMusicPayload } from '@/music/wire/parseMusic'
import { musicLinkEntry, parseYandexMusicLink, sanitizeTrackUrl } from '@/music/wire/trackAddress'
import { type Element, xml } from '@/xmpp/client/createXmppClient'

const upload = (digits = 88) => `aesgcm://share.kavinta.test/up/1.bin#${'aB'.repeat(44).slice(0, digits)}`
const track = (id: string, more: Partial<MusicTrack> = {}): MusicTrack => ({
  id,
  url: upload(),
  title: 'Песня',
  artist: 'Хор',
  durationMs: 1000,
  by: 'Анна',
  ...more,
})
const state = (more: Partial<MusicState> = {}): MusicState => ({
  rev: 3,
  dj: 'Анна',
  t0: 1_700_000_000_000,
  cur: 0,
  pos: 1235,
  paused: false,
  queue: [track('a')],
  wishes: [],
  ...more,
})
const uuid = '0b9cba4e-93dd-4f39-8b0c-0d2f6b1f8c11'
const carried = (message: MusicMessage) => parseMusicPayload(xml('message', {}, encodeMusicPayload(message)))
const read = (...children: Element[]) =>
  parseMusicPayload(xml('message', {}, xml('music', { xmlns: NS.MUSIC }, ...children)))

test.each<MusicMessage>([
  {
    kind: 'state',
    state: state({
      queue: [
        track('a', { bytes: 5 }),
        track('b', {
          url: 'https://music.yandex.ru/track/5',
          src: 'yandex',
          link: 'https://music.yandex.ru/track/5',
        }),
      ],
      wishes: [{ id: 'w', url: 'https://a.test/x', title: 'т', by: 'Б', ts: 5 }],
    }),
  },
  { kind: 'state-req' },
  { kind: 'wish', wish: { id: 'w', url: 'http://a.test/x', title: '', by: 'Б', ts: 5 } },
  { kind: 'cmd', cmd: { id: 'c', by: 'Б', op: 'add', track: track('a') } },
  { kind: 'cmd', cmd: { id: 'c', by: 'Б', op: 'play', index: 0 } },
  { kind: 'cmd', cmd: { id: 'c', by: 'Б', op: 'seek', pos: 0, trackId: 't' } },
  { kind: 'claim', rev: 4 },
  { kind: 'handover', to: '', rev: 4 },
  { kind: 'handover-request' },
  { kind: 'handover-request', id: uuid },
  { kind: 'handover-answer', id: uuid, answer: 'declined' },
  { kind: 'ping', id: 'p', t1: 1 },
  { kind: 'pong', id: 'p', t1: 1, t2: 2, t3: 3 },
])('$kind arrives as it was sent', (message) => {
  expect(carried(message)).toEqual(message)
})

test('times travel as whole milliseconds', () => {
  expect(carried({ kind: 'state', state: state({ pos: 1234.6, t0: 0.4 }) })).toMatchObject({
    state: { pos: 1235, t0: 0 },
  })
})

test('a state keeps what is sound in it', () => {
  const queue = xml(
    'queue',
    {},
    xml('track', { id: '1', url: 'ftp://a.test/x' }),
    xml('track', { id: '2', url: upload() }),
  )
  const attrs = { dj: 'А', rev: 'x', t0: 'Infinity', cur: '1', pos: '-5', paused: 'yes' }
  expect(read(xml('state', attrs, queue))).toEqual({
    kind: 'state',
    state: {
      rev: 0,
      dj: 'А',
      t0: 0,
      cur: -1,
      pos: 0,
      paused: false,
      queue: [expect.objectContaining({ id: '2', durationMs: 0 })],
      wishes: [],
    },
  })
})

test.each([
  ['no host', xml('state', { dj: '' })],
  ['a revision that nobody could raise', xml('state', { dj: 'А', rev: '9007199254740992' })],
  ['such a claim', xml('claim', { rev: '1e300' })],
  ['an unknown command', xml('cmd', { id: 'c', by: 'Б', op: 'shuffle' })],
  ['an id in capitals', xml('handover-request', { id: uuid.toUpperCase() })],
  ['another answer', xml('handover-answer', { id: uuid, answer: 'accepted' })],
  ['a ping without id', xml('ping', { t1: '5' })],
  ['an unknown kind before a known one', xml('other')],
])('%s: no music message', (_case, child) => {
  expect(read(child, xml('state-req'))).toBeUndefined()
})

test.each([
  [upload(), true],
  [upload(87), false],
  ['aesgcm://me:pw@share.kavinta.test/1#' + 'a'.repeat(88), false],
  [' https://a.test/x ', true],
  ['ftp://a.test/x', false],
  ['javascript:alert(1)', false],
  [`https://a.test/${'x'.repeat(2048)}`, false],
])('an address that a player may open: %s', (address, allowed) => {
  expect(sanitizeTrackUrl(address)).toBe(allowed ? address.trim() : '')
})

test.each([
  [
    'https://music.yandex.ru/album/12/track/5?from=x#y',
    { url: 'https://music.yandex.ru/album/12/track/5', kind: 'track' },
  ],
  ['https://MUSIC.yandex.kz/album/12/', { url: 'https://music.yandex.kz/album/12/', kind: 'album' }],
  [
    `https://music.yandex.com/playlists/${uuid}`,
    { url: `https://music.yandex.com/playlists/${uuid}`, kind: 'playlist' },
  ],
  [
    'https://music.yandex.by/users/a.b-c/playlists/3',
    { url: 'https://music.yandex.by/users/a.b-c/playlists/3', kind: 'playlist' },
  ],
  ['https://music.yandex.ru/album/0/track/5', undefined],
  ['https://music.yandex.ru:8443/track/5', undefined],
  ['https://me@music.yandex.ru/track/5', undefined],
  ['https://music.yandex.ru.a.test/track/5', undefined],
  ['http://music.yandex.ru/track/5', undefined],
])('a page of the music service: %s', (link, expected) => {
  expect(parseYandexMusicLink(link)).toEqual(expected)
})

test('a typed link goes by its address when it has no title', () => {
  expect(musicLinkEntry(' HTTPS://a.test/x ', ' ')).toEqual({ url: 'HTTPS://a.test/x', title: 'HTTPS://a.test/x' })
  for (const text of ['a.test/x', 'https://', 'aesgcm://a.test/x'])
    expect(musicLinkEntry(text, 'т')).toEqual({ error: 'Нужна ссылка, начинающаяся с http' })
})

test('a full queue of uploaded songs with long names fits into one message', () => {
  const long = 'Щ'.repeat(150)
  const url = `aesgcm://share.kavinta.test/file_share/${uuid}/${uuid}.bin#${'a'.repeat(88)}`
  const songs = Array.from({ length: 40 }, (_, i) => track(`tr${i}abcdefghijklm`, { url, title: long, artist: long }))
  expect(fitsMusicMessage(state({ queue: songs }))).toBe(true)
  const wishes = songs.map(({ id }) => ({ id, url: `https://a.test/${'x'.repeat(1500)}`, title: '', by: '', ts: 0 }))
  expect(fitsMusicMessage(state({ queue: songs, wishes }))).toBe(false)
})

test('hostile music messages give bounded records or nothing', () => {
  const value = fc.oneof(
    fc.constantFrom('', '1', '-1', 'NaN', '1e999', '-1e30', '0x10', '99999999999999999999', upload(), 'yandex', uuid),
    fc.constantFrom('https://music.yandex.ru/track/1', 'received', '1'.repeat(5000), ...MUSIC_COMMAND_OPS),
    fc.string(),
  )
  const names = ['id', 'by', 'op', 'rev', 'dj', 't0', 'cur', 'pos', 'paused', 'url', 'title', 'artist', 'dur', 'bytes']
  const attrs = fc.dictionary(fc.constantFrom(...names, 'src', 'link', 'to', 'track', 'answer', 't1', 't2'), value)
  const kinds = [
    'state',
    'state-req',
    'wish',
    'cmd',
    'claim',
    'handover',
    'handover-request',
    'handover-answer',
    'ping',
  ]
  const element = fc.letrec<{ node: Element }>((tie) => ({
    node: fc
      .tuple(
        fc.constantFrom(...kinds, 'pong', 'queue', 'wishes', 'track', '__proto__'),
        attrs,
        fc.array(fc.oneof({ depthSize: 'small' }, fc.string(), tie('node')), { maxLength: 4 }),
      )
      .map(([name, given, children]) => xml(name, given, ...children)),
  })).node
  fc.assert(
    fc.property(fc.array(element, { maxLength: 3 }), (children) => {
      const message = read(...children)
      if (!message) return
      JSON.stringify(message, (_key, field: unknown) => {
        if (typeof field === 'number') expect(Number.isFinite(field)).toBe(true)
        return field
      })
      expect(carried(message)).toBeDefined()
      if (message.kind !== 'state') return
      const { rev, cur, queue, wishes } = message.state
      expect(rev + 1).toBeGreaterThan(rev)
      expect(cur === -1 || queue[cur] !== undefined).toBe(true)
      for (const { title, artist, by } of queue)
        expect(Math.max(title.length, artist.length, by.length)).toBeLessThan(201)
      expect(wishes.length).toBeLessThanOrEqual(40)
    }),
    tries(1000),
  )
})
