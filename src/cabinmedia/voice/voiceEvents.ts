import { publishCabinVideos } from '@/cabinmedia/camera/cabinVideos'
import { enteredStay } from '@/cabinmedia/voice/currentStay'
import type { PeerSession } from '@/cabinmedia/voice/peerSession'
import type { RoomCallEvent, RoomCallPeer, RoomCallSnapshot } from '@/cabinmedia/voice/roomCallSnapshot'
import { updateVoicePairReport } from '@/cabinmedia/voice/voicePairReport'
import { russianOrder } from '@/core/russianOrder'
import { signal } from '@/core/signal'

type Listener = (event: RoomCallEvent) => void
const listeners = signal<Parameters<Listener>>()

let snapshot: RoomCallSnapshot | null | undefined
const records = new WeakMap<PeerSession, RoomCallPeer>()

/** The same record as before while it would say the same. */
function peerRecord(peer: PeerSession): RoomCallPeer {
  const { nick, state, error, away, webrtc } = peer
  const known = records.get(peer)
  if (known && known.state === state && known.error === error && known.away === (away ? true : undefined)) return known
  const record = {
    nick,
    state,
    ...(error && { error }),
    ...(away && { away: true as const }),
    stream: webrtc.remoteStream,
  }
  records.set(peer, record)
  return record
}

/** Null while the user is in no voice. The same object until something changes. */
export function roomCallSnapshot(): RoomCallSnapshot | null {
  if (snapshot !== undefined) return snapshot
  const stay = enteredStay()
  const peers = [...(stay?.peers.values() ?? [])].map(peerRecord)
  return (snapshot = stay && {
    room: stay.room,
    myNick: stay.myNick,
    micOn: stay.micOn,
    peers: peers.toSorted((a, b) => russianOrder.compare(a.nick, b.nick)),
  })
}

export const onRoomCall = listeners.subscribe

/** Something about the voice changed. */
export function emitVoice(event?: RoomCallEvent): void {
  snapshot = undefined
  const stay = enteredStay()
  if (stay) updateVoicePairReport(stay)
  publishCabinVideos(roomCallSnapshot()?.peers ?? [])
  listeners.tell(event)
}
