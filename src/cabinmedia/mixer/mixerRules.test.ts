import { expect, test } from 'vitest'
import { isSpeakingSample, SILENT, speakingHold } from '@/cabinmedia/mixer/speaking'
import { voicePrefKey, withVoicePref } from '@/cabinmedia/mixer/voicePrefs'
import { splitVoiceVolume } from '@/cabinmedia/mixer/voiceVolume'
import { clampElementVolume, softClipCurve } from '@/cabinmedia/screen/softClip'

test.each([
  [Number.NaN, { elVolume: 0, gain: 1 }],
  [-1, { elVolume: 0, gain: 1 }],
  [0.4, { elVolume: 0.4, gain: 1 }],
  [1, { elVolume: 1, gain: 1 }],
  [1.5 * 0.8, { elVolume: 1, gain: 1.5 * 0.8 }],
  [7, { elVolume: 1, gain: 3 }],
])('a voice at %d', (level, split) => expect(splitVoiceVolume(level)).toEqual(split))

test('a speaker stays marked between his words', () => {
  expect([isSpeakingSample(0.02, null), isSpeakingSample(0, 0.01), isSpeakingSample(0.021, null)]).toEqual([
    false,
    true,
    true,
  ])
  const speaks = speakingHold(SILENT, true, 1000)
  expect(speakingHold(speaks, false, 1399)).toBe(speaks)
  expect(speakingHold(speaks, false, 1400)).toEqual(SILENT)
  expect(speakingHold(speaks, true, 1399).until).toBe(1799)
})

test('a volume belongs to the account behind a nick, and only what differs is kept', () => {
  const room = {
    mucOccupantJids: { boris: 'Boris@kavinta.test/pc' },
    mucMembers: [{ jid: 'v@k', nick: 'vera', affiliation: '' }],
  }
  expect(['boris', 'vera', 'constructor'].map((nick) => voicePrefKey(nick, room))).toEqual([
    'boris@kavinta.test',
    'v@k',
    'nick:constructor',
  ])
  const people = withVoicePref({ a: { volume: 0.5, muted: false } }, 'b', { volume: 9, muted: false })
  expect(people).toEqual({ a: { volume: 0.5, muted: false }, b: { volume: 3, muted: false } })
  expect(withVoicePref(people, 'b', { volume: 1, muted: false })).toEqual({ a: people.a })
  expect(withVoicePref(people, 'a', { volume: 1, muted: true }).a).toEqual({ volume: 1, muted: true })
})

test('a screen gets up to twice as loud, without breaking', () => {
  expect([2.5, -0.5, Number.NaN].map(clampElementVolume)).toEqual([2, 0, 1])
  const curve = softClipCurve()
  expect([curve.length, curve[2048], curve[2048 + 512]]).toEqual([4097, 0, 0.5])
  expect([curve[0], curve.at(-1)]).toEqual([expect.closeTo(-0.95, 3), expect.closeTo(0.95, 3)])
})
