/*
 * Plays one story twice, with Boris listed as member and as none: an unconfirmed device brings up
 * the toast, a confirmation is announced, and the stored send function runs again for the member
 * alone.
 */
import { expect, test, vi } from 'vitest'
import { openOnNewDevice } from '@/cabins/invites/openOnNewDevice'
import { announce } from '@/core/appBus'
import { toastRoot } from '@/core/notify/toast'
import { hasUnconfirmedDevice } from '@/crypto/manager/unconfirmedDevices'
import { fetchMucRoster } from '@/xmpp/rooms/roomMembers'

vi.mock('@/crypto/manager/unconfirmedDevices', () => ({ hasUnconfirmedDevice: vi.fn(() => true) }))
vi.mock('@/xmpp/rooms/roomMembers', () => ({ fetchMucRoster: vi.fn() }))

const BORIS = 'boris@kavinta.test'

test.each([
  { affiliation: 'member', times: 1 },
  { affiliation: 'none', times: 0 },
] as const)('an invitation goes to a confirmed phone $times times when its owner is "$affiliation"', async (now) => {
  vi.mocked(fetchMucRoster).mockResolvedValue([{ jid: BORIS, affiliation: now.affiliation }])
  vi.mocked(hasUnconfirmedDevice).mockReturnValue(true)
  const send = vi.fn(() => Promise.resolve())
  openOnNewDevice('music-a@rooms.kavinta.test', BORIS, send)
  expect(toastRoot().textContent).toContain('Новое устройство: boris')
  expect(toastRoot().querySelector('.toast:not(.out)')).not.toBeNull()
  // This has to change before the announcements, because the toast and the resending listener both
  // ask again when one arrives.
  vi.mocked(hasUnconfirmedDevice).mockReturnValue(false)
  // Eve is passed over as another peer, and Boris comes twice to show that one confirmation sends
  // once.
  for (const peer of ['eve@kavinta.test', BORIS, BORIS])
    announce('tremzor-omemo-device-verified', { account: '', peer })
  expect(toastRoot().querySelector('.toast:not(.out)')).toBeNull() // nothing is left to compare
  await vi.waitFor(() => expect(fetchMucRoster).toHaveBeenCalled())
  // Gives the code waiting for the roster a turn before the calls are counted.
  await Promise.resolve()
  expect(send).toHaveBeenCalledTimes(now.times)
})
