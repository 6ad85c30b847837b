import { expect, test } from 'vitest'
import { type MusicRoomSnapshot, type MusicTrack, NO_CABIN } from '@/cabins/musicRoomSnapshot'
import { parseMusicLink } from '@/cabinui/tresic/musicLink'
import { playerView } from '@/cabinui/tresic/playerView'
import { emptyMusicState } from '@/music/timeline/hostActions'

test.each([
  ['https://a.test/page', true, { url: 'https://a.test/page', kind: 'wish' }],
  ['https://a.test/page', false, { error: 'Для воспроизведения нужна прямая ссылка на аудиофайл' }],
  ['https://a.test/song.MP3?x=1', false, { url: 'https://a.test/song.MP3?x=1', kind: 'audio' }],
  ['https://me:pw@a.test/song.mp3', true, { error: 'Вставьте ссылку без логина и пароля' }],
  [`aesgcm://a.test/1#${'a'.repeat(88)}`, false, { error: 'Вставьте ссылку на аудиофайл' }],
  [
    'https://music.yandex.ru/track/5',
    true,
    { error: 'Яндекс Музыка по ссылке здесь не запустится: нужен личный аккаунт с подпиской.' },
  ],
])('a link to music: %s, proposed: %s', (text, proposing, expected) => {
  expect(parseMusicLink(text, proposing)).toEqual(expected)
})

const track: MusicTrack = { id: 't', url: '', title: 'Т', artist: '', durationMs: 60_000, by: 'Анна' }
const listening = (more: Partial<MusicRoomSnapshot> = {}): MusicRoomSnapshot => ({
  ...NO_CABIN,
  state: { ...emptyMusicState('Анна', 1, 0), cur: 0, queue: [track] },
  djPresent: true,
  clock: { offsetMs: 0, rttMs: 1, samples: 1, at: 0 },
  nowPlaying: { track, loaded: { id: 't', buffer: {} as AudioBuffer, tags: {}, bytes: 1 } },
  ...more,
})
test.each<[string, Partial<MusicRoomSnapshot>]>([
  ['±1 мс', {}],
  ['сверяем часы…', { clock: null }],
  ['загрузка…', { nowPlaying: { track } }],
  ['файл не скачался', { nowPlaying: { track, error: 'файл не скачался' } }],
  ['пауза', { state: { ...listening().state!, paused: true } }],
])('the player says: %s', (status, more) => {
  const head = { index: 0, positionMs: 99_000, playing: true, startAt: 0 }
  expect(playerView(listening(more), head)).toMatchObject({
    status,
    hostNick: 'Анна',
    canControl: true,
    position: 60_000,
  })
})
