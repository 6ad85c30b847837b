import { onMujiPresence } from '@/cabinmedia/presence/readRoomVoice'
import { preparingMembers } from '@/cabinmedia/voice/currentStay'
import { leaveVoice } from '@/cabinmedia/voice/leaveVoice'
import type { Stay } from '@/cabinmedia/voice/stay'
import { onRoomCall } from '@/cabinmedia/voice/voiceEvents'
import { isCabinRoom } from '@/core/jid'
import { showToast } from '@/core/notify/toast'

/** As long as whoever lost his line may come back by himself. */
const ALONE_MS = 60_000

/**
 * Ends a group's call for whoever is left when all others have gone: he may have put his phone down without hanging up,
 * and anybody could enter and hear his room. In a cabin people sit and wait as they like.
 */
export function followCompany(stay: Stay): void {
  if (isCabinRoom(stay.room)) return
  const { readyNicks, peers } = stay
  let end: ReturnType<typeof setTimeout> | undefined
  const look = () => {
    if (readyNicks.size > 0) stay.awaitsFirst = false
    // Whoever fell out of the room and is still heard is only a peer.
    const others = readyNicks.size + peers.size + preparingMembers(stay).length
    if (others > 0 || stay.awaitsFirst || stay.offline) {
      clearTimeout(end)
      end = undefined
    } else
      end ??= setTimeout(() => {
        showToast('Все вышли – звонок группы завершён')
        void leaveVoice()
      }, ALONE_MS)
  }
  stay.cleanUps.push(onMujiPresence(look), onRoomCall(look), () => clearTimeout(end))
}
