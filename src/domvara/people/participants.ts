import { russianOrder } from '@/core/russianOrder'
import { sameItems } from '@/core/sameItems'
import { isDj } from '@/domvara/player/hostClock'
import { held } from '@/domvara/state/heldBeside'
import type { ShuttleParticipant } from '@/domvara/state/records'
import { getShuttleState, setShuttleState } from '@/domvara/state/shuttleState'

const PARTICIPANT_FRESH_MS = 10_000

/** When somebody was last heard of is asked of `held` alone. */
const isSame = (a: ShuttleParticipant, b: ShuttleParticipant) =>
  (Object.keys(a) as (keyof ShuttleParticipant)[]).every((key) => a[key] === b[key] || key === 'lastSeen')

/** Who is in the channel. Records of those who say the same stay, and with them their rows on the screen. */
export function refreshParticipants(): void {
  const now = Date.now()
  const { channelId, selfId, deviceId, displayName, deafened, playback, participants: before } = getShuttleState()
  if (channelId === null) return setShuttleState({ participants: [], djLost: false })
  const others = [...held.remoteParticipants.values()]
    .filter(({ lastSeen }) => now - lastSeen <= PARTICIPANT_FRESH_MS)
    .toSorted((a, b) => russianOrder.compare(a.name, b.name))
  const me: ShuttleParticipant = {
    peerId: selfId,
    deviceId,
    name: displayName,
    onAir: held.onAir,
    screen: held.screen !== null,
    deafened,
    lastSeen: now,
    self: true,
  }
  const next = [me, ...others].map((one) => before.find((known) => isSame(known, one)) ?? one)
  const isUnchanged = sameItems(next, before)
  const djLost = playback.djId !== null && !isDj() && !others.some(({ peerId }) => peerId === playback.djId)
  if (!isUnchanged || djLost !== getShuttleState().djLost)
    setShuttleState({ participants: isUnchanged ? before : next, djLost })
}
