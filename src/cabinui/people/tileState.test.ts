import { expect, test } from 'vitest'
import { cabinScreenState } from '@/cabinmedia/state/cabinMediaState'
import { type MusicMember, NO_CABIN } from '@/cabins/musicRoomSnapshot'
import { tileLabel, type TilesAround, tileState } from '@/cabinui/people/tileState'

const ROOM = 'music-one@groups.kavinta.test'
const boris: MusicMember = {
  nick: 'boris',
  jid: 'boris@kavinta.test',
  isMe: false,
  isDj: false,
  inVoice: true,
  speaking: true,
  muted: false,
  volume: 1,
}
const around: TilesAround = {
  music: { ...NO_CABIN, room: ROOM, micOn: true },
  media: { ...cabinScreenState(), room: ROOM },
  people: { boris: { mic: true, deaf: false, cam: false } },
  sharers: [],
  cabin: undefined,
  own: 'anna@kavinta.test/pc',
  callVolume: 100,
  isModerated: () => false,
}

test.each<[string, Partial<MusicMember>, Partial<TilesAround>, boolean]>([
  ['is heard', {}, {}, true],
  ['whose program tells nothing of his microphone', {}, { people: {} }, true],
  ['whose microphone is off', {}, { people: { boris: { mic: false, deaf: false, cam: false } } }, false],
  ['who left the voice', { inVoice: false }, {}, false],
  ['whom the user silenced', { muted: true }, {}, false],
  ['at volume 0', { volume: 0 }, {}, false],
  ['with all voices at 0', {}, { callVolume: 0 }, false],
  ['with the sound off', {}, { music: { ...around.music, deafened: true } }, false],
  ['whom the head silenced', {}, { isModerated: (jid) => jid === 'boris@kavinta.test' }, false],
])('a ring only around somebody who can be heard: one %s', (_name, member, change, speaking) => {
  expect(tileState({ ...boris, ...member }, { ...around, ...change }).speaking).toBe(speaking)
})

test('one hears oneself speak also with the sound off, but not with the microphone off', () => {
  const me = { ...boris, nick: 'anna', isMe: true, muted: true }
  const deafened = { ...around, music: { ...around.music, deafened: true } }
  expect(tileState(me, deafened)).toMatchObject({ speaking: true, jid: 'anna@kavinta.test' })
  expect(tileState(me, { ...around, music: { ...around.music, micOn: false } }).speaking).toBe(false)
})

test('a nick may be any text', () => {
  const odd = tileState({ ...boris, nick: 'constructor' }, around)
  expect(odd).toMatchObject({ camOn: false, watching: false })
})

test('a voice that does not pass puts a star of one colour on both tiles', () => {
  const voicePairs = [
    { nicks: ['ant', 'bee'], state: 'failed' },
    { nicks: ['bee', 'cat'], state: 'connecting' },
  ] as const
  const starsOf = (nick: string) => tileState({ ...boris, nick }, { ...around, music: { ...around.music, voicePairs } })
  const [ant, bee, cat] = ['ant', 'bee', 'cat'].map(starsOf)
  expect(ant!.stars).toHaveLength(1)
  expect(bee!.stars.map(({ color }) => color)).toEqual([ant!.stars[0]!.color, cat!.stars[0]!.color])
  expect(new Set(bee!.stars.map(({ color }) => color)).size).toBe(2)
  expect(tileLabel(bee!)).toBe(
    'bee, говорит. Голосовая связь не установлена с ant. Подключение к cat. Громкость, написать, позвать, позвонить',
  )
})

test('a tile says everything in words', () => {
  const people = { boris: { mic: false, deaf: true, cam: true, watchingScreen: true as const } }
  const tile = tileState({ ...boris, inVoice: false }, { ...around, people, sharers: ['boris'] })
  expect(tileLabel(tile)).toBe(
    'boris, не в голосе, показывает экран, смотрит демонстрацию, Микрофон выключен, Звук каюты выключен. ' +
      'Громкость, написать, позвать, позвонить',
  )
})
