import { onMujiPresence } from '@/cabinmedia/presence/readRoomVoice'
import { preparingMembers } from '@/cabinmedia/voice/currentStay'
import { leaveVoice } from '@/cabinmedia/voice/leaveVoice'
import type { Stay } from '@/cabinmedia/voice/stay'
import { onRoomCall } from '@/cabinmedia/voice/voiceEvents'
import { nameInRoom } from '@/core/chatprefs/chatName'
import { isCabinRoom } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { tellInNotice } from '@/xmpp/notify/notificationPolicy'

/** As long as whoever lost his line may come back by himself. */
const ALONE_MS = 60_000
/** Friends who were called may be on their way to the phone. */
const FIRST_COMES_MS = 10 * 60_000

/**
 * Ends a group's call for whoever is left when all others have gone, or where nobody comes: he may have put his phone down
 * without hanging up, and anybody could enter and hear his room. Until then he is told who does. In a cabin people sit and
 * wait as they like.
 */
export function followCompany(stay: Stay): void {
  if (isCabinRoom(stay.room)) return
  const { readyNicks, peers } = stay
  let end: ReturnType<typeof setTimeout> | undefined
  let since: number | undefined
  let wasAlone = true
  const look = () => {
    if (readyNicks.size > 0) stay.awaitsFirstSince = undefined
    // Whoever fell out of the room and is still heard is only a peer.
    const others = readyNicks.size + peers.size + preparingMembers(stay).length
    const isAlone = others === 0 && !stay.offline
    if (wasAlone && readyNicks.size > 0 && document.hidden) {
      const names = [...readyNicks].map((nick) => nameInRoom(stay.room, nick)).join(', ')
      tellInNotice(stay.room, `В звонке с вами: ${names}`)
    }
    wasAlone = others === 0
    if (!isAlone || since !== stay.awaitsFirstSince) {
      clearTimeout(end)
      end = undefined
    }
    since = stay.awaitsFirstSince
    const leave = () => {
      showToast(`${since ? 'Никто не вошёл' : 'Все вышли'} – звонок группы завершён`)
      void leaveVoice()
    }
    if (isAlone) end ??= setTimeout(leave, since ? FIRST_COMES_MS : ALONE_MS)
  }
  look()
  stay.cleanUps.push(onMujiPresence(look), onRoomCall(look), () => clearTimeout(end))
}
