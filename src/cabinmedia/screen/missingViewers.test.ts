import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { followViewers } from '@/cabinmedia/screen/missingViewers'
import { type ScreenPeer, screenPeers } from '@/cabinmedia/screen/screenPeer'
import { useSession } from '@/core/session/sessionStore'

const room = 'music-1@groups.test'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  screenPeers.clear()
})

test.each([
  ['is put out unnoticed', [[['boris'], 60]], false],
  [
    'is back in time',
    [
      [['boris'], 59],
      [['boris', 'gleb'], 60],
    ],
    true,
  ],
  [
    'can’t be seen while the user’s own line is broken',
    [
      [[], 300],
      [['gleb'], 60],
      [['gleb', 'boris'], 60],
    ],
    true,
  ],
  [
    'was put out meanwhile',
    [
      [[], 300],
      [['boris'], 59],
    ],
    true,
  ],
  [
    'was put out meanwhile, a minute later',
    [
      [[], 300],
      [['boris'], 60],
    ],
    false,
  ],
] as const)('who watches a screen and %s', (_who, steps, stays) => {
  const webrtc = { close: vi.fn() }
  const gleb = { nick: 'gleb', room, sid: 's1', role: 'send', webrtc } as unknown as ScreenPeer
  screenPeers.set('s1', gleb)
  for (const [mucOccupants, seconds] of steps) {
    useSession.setState({
      contacts: [{ jid: room, name: 'Гостиная', mucNick: 'boris', mucOccupants: [...mucOccupants] }],
    })
    followViewers()
    vi.advanceTimersByTime(seconds * 1000)
  }
  expect([screenPeers.has('s1'), webrtc.close.mock.calls.length]).toEqual([stays, stays ? 0 : 1])
})
