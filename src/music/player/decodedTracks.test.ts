import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { MusicTrack } from '@/cabins/musicRoomSnapshot'
import { MediaKeyError } from '@/media/transport/mediaErrors'
import {
  decodedTrack,
  forgetTracks,
  keepTracks,
  loadTrack,
  rememberDecodedTrack,
  trackError,
} from '@/music/player/decodedTracks'
import { setXmpp } from '@/xmpp/client/sessionRuntime'

const downloads = vi.hoisted(() => ({ count: 0, failure: new Error('offline') }))
vi.mock('@/media/download/downloadAndDecrypt', () => ({
  downloadAndDecrypt: () => {
    downloads.count++
    return Promise.reject(downloads.failure)
  },
}))

vi.mock('@/core/platform/detect', () => ({ isMobileShell: () => true }))

const song: MusicTrack = { id: 'a', url: 'aesgcm://a.test/1', title: '', artist: '', durationMs: 1, by: '' }

/** As the player does it: it asks once a second. */
async function askFor(seconds: number, track = song): Promise<number> {
  const before = downloads.count
  for (let second = 0; second < seconds; second++) {
    loadTrack(track, 'room')
    await vi.advanceTimersByTimeAsync(1000)
  }
  return downloads.count - before
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  forgetTracks()
  setXmpp(null)
  vi.useRealTimers()
})

test('a song that does not come is tried ever more seldom, and at once over a new line', async () => {
  downloads.failure = new Error('offline')
  expect(await askFor(60)).toBe(6) // after 0, 1, 3, 7, 15 and 31 seconds
  expect(trackError('a')).toBe('файл не скачался')
  setXmpp({} as never)
  expect(await askFor(1)).toBe(1)
})

test('what another try cannot mend is fetched once, and entries of the music service never', async () => {
  downloads.failure = new MediaKeyError()
  expect(await askFor(60)).toBe(1)
  expect(trackError('a')).toBe('файл не расшифровался')
  expect(await askFor(3, { ...song, id: 'b', src: 'yandex', link: song.url })).toBe(0)
})

const MINUTE = 60_000
const sound = (minutes: number) => ({ length: minutes * 60 * 48_000, numberOfChannels: 2 }) as AudioBuffer

test('old songs make room, but not the one that plays', () => {
  keepTracks(['1'])
  for (const id of ['1', '2', '3', '4', '5']) rememberDecodedTrack(id, sound(4), {}, 1)
  expect(['1', '2', '3', '4', '5'].filter(decodedTrack)).toEqual(['1', '4', '5'])
})

test('on a phone, a long song comes when the one before has ended', async () => {
  expect(await askFor(3, { ...song, id: 'c', durationMs: 31 * MINUTE })).toBe(0)
  expect(trackError('c')).toBe('Трек длиннее 30 минут')
  const mix = { ...song, durationMs: 30 * MINUTE }
  expect(await askFor(1, mix)).toBe(1) // alone it has room
  keepTracks(['1'])
  rememberDecodedTrack('1', sound(30), {}, 1)
  expect(await askFor(3, { ...mix, id: 'b' })).toBe(0)
  keepTracks(['b'])
  expect(await askFor(1, { ...mix, id: 'b' })).toBe(1)
  expect(decodedTrack('1')).toBeUndefined()

  // Its entry told less than it took.
  keepTracks(['2'])
  rememberDecodedTrack('2', sound(10), {}, 1)
  rememberDecodedTrack('3', sound(20), {}, 1)
  expect(decodedTrack('3')).toBeUndefined()
  expect(await askFor(3, { ...song, id: '3', durationMs: MINUTE })).toBe(0)
})
