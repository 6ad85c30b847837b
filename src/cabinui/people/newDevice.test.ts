import { expect, test, vi } from 'vitest'
import { type MusicMember, NO_CABIN } from '@/cabins/musicRoomSnapshot'
import { newDeviceOwner } from '@/cabinui/people/newDevice'
import { hasUnconfirmedDevice } from '@/crypto/manager/unconfirmedDevices'

vi.mock('@/crypto/manager/unconfirmedDevices', () => ({ hasUnconfirmedDevice: vi.fn() }))

const cabin = {
  ...NO_CABIN,
  myNick: 'boris',
  members: [
    { nick: 'boris', jid: 'boris@kavinta.test', isMe: true },
    { nick: 'clara', jid: 'clara@kavinta.test', isMe: false },
    { nick: 'anna', jid: 'anna@kavinta.test', isMe: false },
  ] as MusicMember[],
}

test.each([
  [['anna', 'boris'], 'failed', true, 'anna@kavinta.test'],
  [['anna', 'boris'], 'connecting', true, ''],
  [['anna', 'boris'], 'failed', false, ''], // a bad line, which no fingerprint mends
  [['anna', 'clara'], 'failed', true, ''],
] as const)(
  'boris is asked for a fingerprint only where it keeps him from hearing: %j, %s',
  (nicks, state, isNew, owner) => {
    vi.mocked(hasUnconfirmedDevice).mockReturnValue(isNew)
    expect(newDeviceOwner({ ...cabin, voicePairs: [{ nicks, state }] })).toBe(owner)
  },
)
