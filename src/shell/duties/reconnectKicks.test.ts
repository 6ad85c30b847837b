import { expect, test } from 'vitest'
import { shouldKickReconnect } from '@/shell/duties/reconnectKicks'

const lost = { jid: 'a@b.test', conn: 'reconnecting', wasOnline: true, now: 50_000, lastKick: 40_000 } as const

test.each([
  ['a lost session', lost, true],
  ['kicked a moment ago', { ...lost, lastKick: 40_001 }, false],
  ['nobody signed in', { ...lost, jid: null }, false],
  ['an error after it was online', { ...lost, conn: 'error' }, true],
  ['an error of the first sign-in', { ...lost, conn: 'error', wasOnline: false }, false],
  ['a sign-in that runs', { ...lost, conn: 'connecting' }, false],
] as const)('%s', (_what, situation, kicks) => {
  expect(shouldKickReconnect(situation)).toBe(kicks)
})
