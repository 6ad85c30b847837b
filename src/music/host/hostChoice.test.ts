import { expect, test } from 'vitest'
import { isMusicHostPresent, musicHostCandidates, pickMusicHost } from '@/music/host/hostChoice'

const me = { nick: 'Анна', inVoice: true, exe: false }

test('a desktop comes first, then whoever is in voice, then the alphabet', () => {
  const seats = musicHostCandidates(['Яна', 'борис', 'Вера'], me, (nick) => nick === 'Яна')
  expect(pickMusicHost(seats)).toBe('Яна')
  expect(pickMusicHost(seats, ['Яна'])).toBe('Анна')
  expect(pickMusicHost(seats, ['Яна', 'Анна'])).toBe('борис')
  expect(pickMusicHost([{ nick: 'Б', exe: true, inVoice: false }, ...seats], ['Яна'])).toBe('Б')
  expect(pickMusicHost(musicHostCandidates([], { ...me, inVoice: false }, () => true))).toBeNull()
})

test('names that read the same have one order for everybody', () => {
  const seats = ['\u0439', '\u0438\u0306'].map((nick) => ({ nick, exe: false, inVoice: true }))
  expect(pickMusicHost(seats)).toBe(pickMusicHost(seats.toReversed()))
})

test.each([
  ['oneself', 'Анна', 999_999, true],
  ['in voice, however long silent', 'Борис', 999_999, true],
  ['only heard of', 'Вера', 44_999, true],
  ['heard of too long ago', 'Вера', 45_000, false],
  ['nobody', '', 0, false],
])('a host is there: %s', (_case, host, age, present) => {
  expect(isMusicHostPresent(host, 'Анна', ['Борис'], age)).toBe(present)
})
