import { sendModeration } from '@/domvara/ports'
import { held } from '@/domvara/state/heldBeside'
import { canModerate } from '@/domvara/state/roles'
import { getShuttleState } from '@/domvara/state/shuttleState'
import { DONE, NEED_HIGHER_ROLE, refused, type ShuttleResult } from '@/domvara/state/shuttleResult'

/** Asks the person's device, which obeys. */
export function moderatePeer(peerId: string, kind?: string, channelId: string | null = null): ShuttleResult {
  const person = held.remoteParticipants.get(peerId)
  if (!person) return refused('Этого участника уже нет в каюте.')
  const { roles, deviceId } = getShuttleState()
  if (!canModerate(roles, deviceId, person.deviceId)) return NEED_HIGHER_ROLE
  sendModeration(peerId, { kind, channelId })
  return DONE
}
