import { useSyncExternalStore } from 'react'
import type { MusicRoomSnapshot } from '@/cabins/musicRoomSnapshot'
import { cabinSession } from '@/cabins/ports'
import { hasUnconfirmedDevice } from '@/crypto/manager/unconfirmedDevices'

/** Who talks at a device whose fingerprint waits for the user: neither hears the other before. Empty for nobody. */
export function newDeviceOwner({ myNick, members, voicePairs }: MusicRoomSnapshot): string {
  const unheard = voicePairs.flatMap(({ nicks, state }) => (state === 'failed' && nicks.includes(myNick) ? nicks : []))
  const owner = members.find(
    ({ nick, jid, isMe }) => !isMe && jid && unheard.includes(nick) && hasUnconfirmedDevice(jid),
  )
  return owner?.jid ?? ''
}

const follow = (listener: () => void) => cabinSession.on(listener)

export const useNewDeviceOwner = (): string =>
  useSyncExternalStore(follow, () => newDeviceOwner(cabinSession.snapshot()))

export const HEARD_WHEN_COMPARED = 'Вы услышите друг друга, когда сверите отпечаток.'
