import { expect, test } from 'vitest'
import { orderChannelsByPins } from '@/domvara/channels/channelPrefs'
import { driftCorrection } from '@/domvara/player/driftCorrection'
import { lyricLineAt, parseLrc } from '@/domvara/player/lyrics'
import {
  pausePlayback,
  playbackCountdown,
  playbackEnded,
  playbackPosition,
  resumePlayback,
  seekPlayback,
  startTrackPlayback,
} from '@/domvara/player/playbackRecord'
import { isQuizPressInTime, quizStartOffset, quizWinner } from '@/domvara/player/quizRules'
import { sleepAfterTrack } from '@/domvara/player/sleepTimer'
import { formatCountdown, formatTrackTime } from '@/domvara/player/trackTimes'
import { fitContentRect, normalizedPoint } from '@/domvara/signs/pictureGeometry'
import { validPointer } from '@/domvara/signs/pointerMarks'
import { slidingWindowAdmit } from '@/domvara/signs/slidingWindow'
import type { ShuttleChatMessage } from '@/domvara/state/records'
import { canModerate, roleHas, roleOf } from '@/domvara/state/roles'
import { INITIAL_PLAYBACK } from '@/domvara/state/shuttleState'
import { mergeChat } from '@/domvara/talk/channelChat'
import { mentionsName } from '@/domvara/talk/mentions'
import { toggleVote } from '@/domvara/talk/proposals'
import { parseShareLink } from '@/domvara/talk/shareLinks'

test('the shared player: a start is awaited, then time moves it', () => {
  const started = startTrackPlayback(INITIAL_PLAYBACK, 'a', 10_000)
  const at = (now: number, duration = 3000) => playbackPosition(started, duration, now)
  expect([playbackCountdown(started, 10_000), at(11_499), at(12_500), at(99_999), at(20_000, NaN)]).toEqual([
    1500, 0, 1000, 3000, 8500,
  ])
  expect([playbackEnded(started, 3000, 14_499), playbackEnded(started, 3000, 14_500)]).toEqual([false, true])
  const paused = pausePlayback(started, 3000, 12_500)
  expect(paused).toMatchObject({ rev: 2, positionMs: 1000, paused: true })
  expect(pausePlayback(paused, 3000, 13_000)).toBe(paused)
  expect(resumePlayback(started, 12_500)).toBe(started)
  const seeks = [
    [-5, 3000],
    [9999, 3000],
    [9999, 0],
  ] as const
  expect(seeks.map(([target, duration]) => seekPlayback(paused, target, duration, 0).positionMs)).toEqual([
    0, 3000, 9999,
  ])
})

test.each([
  [39.9, { kind: 'hold' }],
  [40, { kind: 'nudge', rate: 0.97 }],
  [-100, { kind: 'nudge', rate: 1.03 }],
  [250, { kind: 'seek', position: 1000 }],
])('a sound that is %d ms off', (drift, correction) => {
  expect(driftCorrection(1000, 1000 + drift)).toEqual(correction)
})

test('times as people read them', () => {
  expect([3_725_000, 65_999, -5, NaN].map(formatTrackTime)).toEqual(['1:02:05', '1:05', '0:00', '0:00'])
  expect(formatCountdown(1240)).toBe('1.2 с')
})

test('a quiz takes its excerpt from the middle, and the first press in time', () => {
  const offsets = [
    [5000, 1],
    [6000, 1],
    [60_000, 0],
    [60_000, 0.5],
    [60_000, 7],
  ] as const
  expect(offsets.map(([duration, random]) => quizStartOffset(duration, random))).toEqual([0, 600, 6000, 27_500, 49_000])
  const round = { id: 'r', trackId: 't', startsAt: 1000, endsAt: 6000 }
  expect([999, 1000, 7500, 7501].map((at) => isQuizPressInTime(round, at))).toEqual([false, true, true, false])
  const press = (peerId: string, at: number) => ({ peerId, name: peerId, at })
  expect(quizWinner([press('b', 2000), press('a', 2000), press('c', 500)], round)?.peerId).toBe('a')
  expect(quizWinner([press('c', 500)], round)).toBeNull()
  expect([200_000, 40_000, -1].map((left) => sleepAfterTrack(left, 0))).toEqual([
    { at: 200_000, fadeMs: 30_000 },
    { at: 40_000, fadeMs: 20_000 },
    { at: 0, fadeMs: 0 },
  ])
})

test('song texts', () => {
  const text = ['[ti:Песня]', '[00:02.5][1:02.05] Раз', '[OFFSET: +500]', '[00:00.3]Рано', '[00:75]', 'просто'].join(
    '\r\n',
  )
  expect(parseLrc(text)).toEqual([
    { atMs: 0, text: 'Рано' },
    { atMs: 2500, text: 'Раз' },
    { atMs: 62_050, text: 'Раз' },
    { atMs: 74_500, text: '' },
  ])
  const lines = parseLrc('[00:01]a\n[00:02]b')
  expect([999, 1000, 5000].map((at) => lyricLineAt(lines, at))).toEqual([-1, 0, 1])
})

test('hostile song texts take no time', () => {
  const started = performance.now()
  expect(parseLrc('['.repeat(65_536))).toEqual([])
  expect(parseLrc(' '.repeat(65_536))).toEqual([])
  expect(parseLrc('[00:01]'.repeat(10_000))).toHaveLength(1500)
  expect(parseLrc('[00:0')).toEqual([])
  expect(performance.now() - started).toBeLessThan(2000)
})

test.each([
  ['https://music.yandex.ru/album/1/track/22', 'music', '22'],
  ['https://music.apple.com/ru/album/x/1?i=7', 'music', '7'],
  ['https://soundcloud.com/who/what/more', 'music', 'who/what'],
  ['https://vk.com/audio1_2', 'music', 'audio1_2'],
  ['https://music.youtube.com/watch', 'video', null],
  ['https://youtu.be/abc', 'video', 'abc'],
  ['https://kick.com/', 'stream', null],
])('%s can be proposed', (url, kind, itemId) => {
  expect(parseShareLink(` ${url} `)).toEqual({ url, kind, itemId })
})

test.each([
  'http://youtu.be/abc',
  'https://youtube.com/watch?v=1',
  'https://m.vk.com/x',
  'https://a:b@youtu.be/c',
  'https://youtu.be:444/c',
  'слово',
])('%s cannot', (url) => {
  expect(parseShareLink(url)).toBeNull()
})

test.each([
  ['@Мама, иди', 'мама', true],
  ['(@Мама-2)', 'Мама-2', true],
  ['почта@мама', 'мама', false],
  ['@мамаша', 'мама', false],
  ['@a.b', 'a+b', false],
  ['@', ' ', false],
])('"%s" calls %s: %s', (text, name, calls) => {
  expect(mentionsName(text, name)).toBe(calls)
})

test('everybody owns the household until somebody gives a role', () => {
  const nobody = new Map()
  expect([roleOf(nobody, 'x'), roleHas(nobody, 'x', 'roles.assign'), canModerate(nobody, 'x', 'y')]).toEqual([
    'owner',
    true,
    true,
  ])
  const roles = new Map([
    ['a', 'owner'],
    ['b', 'adult'],
  ] as const)
  expect(roleOf(roles, '__proto__')).toBe('guest')
  const pairs = ['ba', 'bc', 'ab', 'aa', 'cb'] as const
  expect(pairs.map(([mine, theirs]) => canModerate(roles, mine!, theirs!))).toEqual([false, true, true, false, false])
})

test('lists: chat, votes, pins, what is too often', () => {
  const said = (id: string, at: number): ShuttleChatMessage => ({
    id,
    at,
    from: '',
    deviceId: '',
    name: '',
    text: id,
    replyTo: null,
  })
  const known = said('b', 2)
  const merged = mergeChat([known], [said('c', 2), said('a', 2), said('b', 9), said('no time', 1e20)])
  expect(merged.map(({ id }) => id)).toEqual(['a', 'b', 'c'])
  expect(merged[1]).toBe(known)
  const many = Array.from({ length: 201 }, (_, at) => said(`m${at}`, at))
  expect(mergeChat(many, [])[0]!.id).toBe('m1')

  const votes = toggleVote(new Map(), 'p', 'me', true)
  expect(toggleVote(votes, 'p', 'me', true)).toBe(votes)
  expect(toggleVote(votes, 'p', 'me', false).size).toBe(0)
  const order = orderChannelsByPins([{ id: 'a' }, { id: 'b' }, { id: 'c' }], ['c', 'b'])
  expect(order.map(({ id }) => id).join('')).toBe('cba')

  expect(slidingWindowAdmit([0, 1, 2], 3000, 3000, 3)).toEqual([1, 2, 3000])
  expect(slidingWindowAdmit([0, 1, 2], 2999, 3000, 3)).toBeNull()
})

test('a place on a picture with black edges', () => {
  const box = fitContentRect({ left: 0, top: 0, width: 200, height: 100 }, 100, 100)
  expect(box).toEqual({ left: 50, top: 0, width: 100, height: 100 })
  expect([normalizedPoint(box, 75, 50), normalizedPoint(box, 49, 50)]).toEqual([{ x: 0.25, y: 0.5 }, null])
  expect(validPointer({ owner: 'a', x: 1, y: 0, more: 1 })).toEqual({ owner: 'a', x: 1, y: 0 })
  for (const bad of [
    null,
    [],
    { owner: '', x: 0, y: 0 },
    { owner: 'a', x: 1.0001, y: 0 },
    { owner: 'a', x: NaN, y: 0 },
  ])
    expect(validPointer(bad)).toBeNull()
})
