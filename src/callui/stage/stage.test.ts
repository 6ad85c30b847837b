import { expect, test } from 'vitest'
import { classifyCallSample, FIRST_QUALITY, stepCallQuality } from '@/callui/stage/callQuality'
import { callSceneForState } from '@/callui/stage/callScene'
import { callVerificationCode } from '@/callui/stage/verificationCode'

test('both sides read the same six digits', () => {
  const [mine, theirs] = ['sha-256 01:02:03', 'sha-256 0A:0B:0C']
  expect(callVerificationCode(mine, theirs)).toBe('688 278')
  expect(callVerificationCode(theirs, mine)).toBe('688 278')
})

test.each([
  [{ rttMs: 450, audioJitterMs: 60 }, 'good'],
  [{ rttMs: 451 }, 'poor'],
  [{ audioJitterMs: 61 }, 'poor'],
  [{ audioPacketsLost: 15, audioPacketsRecv: 195 }, 'good'],
  [{ audioPacketsLost: 16, audioPacketsRecv: 194 }, 'poor'],
  [{ audioPacketsLost: 2, audioPacketsRecv: 3 }, 'good'],
])('a sample of the line: %j is %s', (sample, verdict) => {
  expect(classifyCallSample({ audioPacketsLost: 10, audioPacketsRecv: 100 }, sample)).toBe(verdict)
})

test('a line is poor after two bad samples in a row, and good again after some time', () => {
  const judge = (samples: string) => {
    let state = FIRST_QUALITY
    return Array.from(samples)
      .map((sample, i) => {
        state = stepCallQuality(state, sample === 'x' ? 'poor' : 'good', 1500 * i)
        return state.quality === 'poor' ? 'x' : '.'
      })
      .join('')
  }
  expect(judge('.x.x.xx....')).toBe('......xxxx.')
  expect(judge('xx..x...')).toBe('.xxxxxx.')
})

test.each([
  ['a first connection', { state: 'connecting', everActive: false }, 'winding'],
  ['a lost line', { state: 'connecting', everActive: true }, 'ripple'],
  ['a line that is looked for', { state: 'active', everActive: true, iceState: 'checking' }, 'ripple'],
  ['the first look for a line', { state: 'active', everActive: false, iceState: 'checking' }, 'saturn'],
  ['a weak line', { state: 'active', everActive: true, quality: 'poor' }, 'nebula'],
  ['a farewell', { state: 'ended', everActive: true }, 'erosion'],
  ['an end by a fault', { state: 'ended', everActive: true, error: 'Связь потеряна' }, 'dust'],
  ['nobody answered', { state: 'ended', everActive: false }, 'dust'],
] as const)('the stage shows %s', (_case, condition, scene) => {
  expect(callSceneForState({ quality: 'good', ...condition })).toBe(scene)
})
