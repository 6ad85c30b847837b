/*
 * Plays generated songs to the whole chain of ear, clock and classifier and checks the verdict.
 * The first group judges beat and bars, the second only how soon the style is known.
 */
import { expect, it } from 'vitest'
import { judgeBeat } from '@/dancer/testing/beatVerdict'
import type { Song } from '@/dancer/testing/songs'

/* Songs begin anywhere: heard from its first beat, even a wrong ear is right. */
it.each<[kind: Song['kind'], bpm: number, from: number, style: string, noise?: number]>([
  ['house', 118, 2.6, '', -20],
  ['house', 125, 0.35, 'electro'],
  ['house', 136, 0.6, 'electro'],
  ['march', 106, 0.35, ''],
  ['march', 112, 0.35, ''],
  ['march', 116, 2.6, '', -20],
  ['waltz', 110, 0.35, 'waltz'],
  ['waltz', 130, 2.6, 'waltz'],
  ['waltz', 150, 2.6, 'waltz'],
  ['waltz', 170, 0.35, 'waltz'],
  ['waltz', 180, 2.6, 'waltz'],
  ['ballad', 66, 0.35, ''],
  ['shuffle', 120, 2.6, ''],
  ['shuffle', 135, 0.35, ''],
  ['shuffle', 140, 2.6, ''],
  ['rock', 126, 0.35, 'rock'],
  ['rock', 140, 2.6, ''],
])('dances in time to %s at %d from beat %d', (kind, bpm, from, style, noise) => {
  // Counting starts after twelve seconds, so the last eight of the twenty are judged.
  const verdict = judgeBeat({ kind, bpm, from, seconds: 20, seed: bpm, ...(noise && { noise }) })
  expect(verdict.inTime).toBeGreaterThan(0.8)
  // An empty style in the table means that the style is not checked.
  if (style) expect(verdict.style).toBe(style)
  if (kind !== 'waltz') return expect(verdict.three).toBeLessThan(0.1)
  expect(verdict.three).toBeGreaterThan(0.5)
  // The bars must also begin on the right beat, not just count three.
  expect(verdict.one).toBe(0)
})

it.each([
  ['metal', 150, 'metal'],
  ['lament', 66, 'minor'],
  ['waltz', 150, 'waltz'],
] as const)('knows %s within ten seconds', (kind, bpm, style) => {
  // Ten seconds end before the counting of beats begins, so only the style of this verdict means
  // something.
  expect(judgeBeat({ kind, bpm, from: 0.35, seconds: 10 }).style).toBe(style)
})
