import { signalingFailureCode } from '@/cabinmedia/voice/failureCodes'
import { roomCallManager } from '@/cabinmedia/voice/roomCallManager'
import { MEMBER_KEYS_NOTICE, RECIPIENT_REVIEW_NOTICE } from '@/cabins/voiceWaits'
import { contactOf } from '@/core/session/contactOf'
import { unconfirmedRoomRecipients } from '@/crypto/trust/roomRecipients'
import { useSession } from '@/core/session/sessionStore'
import type { CabinStay } from '@/music/session/cabinSession'

export const CABIN_RECONNECT_NOTICE = 'Восстанавливаем связь с каютой – затем подключим голос'

export const WAITING_NOTICES: readonly (string | null)[] = [
  CABIN_RECONNECT_NOTICE,
  MEMBER_KEYS_NOTICE,
  RECIPIENT_REVIEW_NOTICE,
]

/** What must be known before anything encrypted can go to the cabin's people; null when nothing is missing. */
export function recipientWaitNotice({ room, account }: Pick<CabinStay, 'room' | 'account'>): string | null {
  const { jid, getMucMemberBareJids, resolveMucOccupantJid } = useSession.getState()
  const { mucJoined, mucNick, mucOccupants = [] } = contactOf(room) ?? {}
  if (!jid || !mucJoined || !mucNick) return CABIN_RECONNECT_NOTICE
  if (mucOccupants.some((nick) => nick !== mucNick && !resolveMucOccupantJid(room, nick))) return MEMBER_KEYS_NOTICE
  const isKnown = unconfirmedRoomRecipients(account, room, getMucMemberBareJids(room)).length === 0
  return isKnown ? null : RECIPIENT_REVIEW_NOTICE
}

/** Who talks, but hasn't allowed the user yet, in words; null for nobody. */
export function unallowedNotice(): string | null {
  const refusing = (roomCallManager.snapshot()?.peers ?? []).filter(
    ({ state, error = '' }) => state === 'failed' && signalingFailureCode(error) === 'SIGNALING_REJECTED',
  )
  return refusing.length > 0
    ? `Вас пока не слышат: ${refusing.map(({ nick }) => nick).join(', ')} – ждём разрешения`
    : null
}
