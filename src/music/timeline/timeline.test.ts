import { expect, test } from 'vitest'
import type { MusicState, MusicTrack } from '@/cabins/musicRoomSnapshot'
import { applyMusicAction, emptyMusicState, type MusicAction } from '@/music/timeline/hostActions'
import { musicPositionAt } from '@/music/timeline/positionAt'
import { planMusic } from '@/music/timeline/schedule'

const song = (id: string, durationMs = 10_000, more: Partial<MusicTrack> = {}): MusicTrack => ({
  id,
  url: `https://a.test/${id}`,
  title: id,
  artist: '',
  durationMs,
  by: 'Анна',
  ...more,
})
const onService = (id: string, durationMs = 0) =>
  song(id, durationMs, { src: 'yandex', link: 'https://music.yandex.ru/track/1' })
const playing = (queue: MusicTrack[], more: Partial<MusicState> = {}): MusicState => ({
  ...emptyMusicState('Анна', 5, 1000),
  cur: 0,
  queue,
  ...more,
})

test.each<[string, MusicState, number, [number, number, boolean, number]]>([
  ['a scheduled start', playing([song('a')], { pos: 300 }), 500, [0, 300, false, 700]],
  ['the last moment of a song', playing([song('a'), song('b')]), 10_999, [0, 9999, true, 1000]],
  ['its end: the gap', playing([song('a'), song('b')]), 11_000, [1, -1500, false, 12_500]],
  ['the next song', playing([song('a'), song('b')]), 12_500, [1, 0, true, 12_500]],
  ['the end of the queue', playing([song('a'), song('b')]), 22_500, [-1, 0, false, 0]],
  ['a pause', playing([song('a')], { pos: 700, paused: true }), 99_000, [0, 700, false, 300]],
  ['an unknown length', playing([song('a', 0), song('b')]), 9_001_000, [0, 9_000_000, true, 1000]],
  ['a service page counts 4 minutes', playing([onService('a'), song('b')]), 242_500, [1, 0, true, 242_500]],
  ['but not as the last', playing([onService('a')]), 901_000, [0, 900_000, true, 1000]],
])('where the music is: %s', (_case, state, time, [index, positionMs, isPlaying, startAt]) => {
  expect(musicPositionAt(state, time)).toEqual({ index, positionMs, playing: isPlaying, startAt })
})

const [a, b, c] = [song('a'), song('b'), song('c', 200_000)]
const three = playing([a, b, c])
test.each<[string, MusicState, MusicAction, Partial<MusicState>]>([
  ['play past the end', three, { kind: 'play', index: 7 }, { cur: 2, pos: 0, t0: 5000 }],
  ['play nothing', three, { kind: 'play', index: -1 }, { cur: -1, t0: 5000 }],
  ['pause', three, { kind: 'pause' }, { cur: 0, pos: 3000, t0: 4000, paused: true }],
  ['resume', { ...three, paused: true, pos: 70 }, { kind: 'resume' }, { cur: 0, pos: 70, t0: 5000, paused: false }],
  ['seek past the end', { ...three, cur: 2 }, { kind: 'seek', positionMs: 500_000 }, { pos: 199_950, t0: 5000 }],
  [
    'seek in a pause',
    { ...three, paused: true },
    { kind: 'seek', positionMs: 40 },
    { pos: 40, t0: 4000, paused: true },
  ],
  ['the playing song moves', three, { kind: 'queue', queue: [b, c, a] }, { cur: 2, pos: 3000, t0: 4000 }],
  ['it is removed', three, { kind: 'queue', queue: [b, c] }, { cur: 0, pos: 0, t0: 4000 }],
  ['the last one is removed', { ...three, cur: 2 }, { kind: 'queue', queue: [a, b] }, { cur: 1, pos: 0 }],
  ['one is added in silence', playing([a], { cur: -1 }), { kind: 'queue', queue: [a, b] }, { cur: -1 }],
  ['a wish in the gap', { ...three, t0: -7000 }, { kind: 'wishes', wishes: [] }, { cur: 1, pos: 0, t0: 4000 }],
  ['stop', { ...three, paused: true }, { kind: 'stop' }, { cur: -1, pos: 0, paused: false }],
])('the host: %s', (_case, state, action, expected) => {
  expect(applyMusicAction(state, 4000, action)).toMatchObject({ rev: 6, ...expected })
})

test('the player gets its times in the clock of this device', () => {
  // The host's clock is 500 ahead.
  expect(planMusic('r', three, 500, 3500)).toEqual({
    target: { room: 'r', track: a, startAtLocalMs: 500 },
    preload: b,
    wakeIn: 7020,
  })
  const armed = playing([c!, onService('x')], { pos: 60_000, t0: 5000 })
  expect(planMusic('r', armed, 500, 3500)).toEqual({
    target: { room: 'r', track: c, startAtLocalMs: -55_500, armAtLocalMs: 4500 },
    wakeIn: 1020,
  })
})

test('no timer runs away with a mix of many days, nor with a length that nobody knows', () => {
  expect(planMusic('r', playing([song('a', 2 ** 32)]), 0, 1000).wakeIn).toBe(60_000)
  expect(planMusic('r', playing([song('a', 0)]), 0, 1000).wakeIn).toBe(50)
})

test('a pause is silent, and whoever comes meanwhile fetches the song', () => {
  expect(planMusic('r', playing([a], { paused: true }), 0, 2000)).toEqual({ target: null, preload: a })
})

test.each([
  ['through', playing([a], { t0: -99_000 })],
  ['at a page of the service', playing([onService('x')])],
])('silence while the queue is %s', (_case, state) => {
  expect(planMusic('r', state, 0, 2000)).toEqual({ target: null })
})
