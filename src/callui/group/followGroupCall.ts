import { loadRoomCalls } from '@/cabinmedia/meshDoor'
import type { RoomCallManager } from '@/cabinmedia/voice/roomCallManager'
import type { RoomCallPeer } from '@/cabinmedia/voice/roomCallSnapshot'
import { markCallPip } from '@/callui/bar/callPipDocks'
import { useCallScreens } from '@/callui/callScreens'
import { GroupCallOverlay } from '@/callui/group/GroupCallOverlay'
import { useGroupCall } from '@/callui/group/groupCallView'
import { VoicePlayer } from '@/callui/voicePlayer'
import { isCabinRoom } from '@/core/jid'
import { useSettings } from '@/core/settings/settingsStore'

/** By nick. */
const players = new Map<string, VoicePlayer>()

/** Each member has a player of his own. A connection that was made anew brings another stream under the same nick. */
export function playVoices(peers: readonly RoomCallPeer[]): void {
  const present = new Set(peers.map(({ nick }) => nick))
  for (const [nick, player] of players)
    if (!present.has(nick)) {
      player.stop()
      players.delete(nick)
    }
  for (const { nick, stream } of peers) {
    const player = players.get(nick) ?? new VoicePlayer()
    players.set(nick, player)
    if (player.element.srcObject !== stream) void player.play(stream)
  }
}

let following = false

function follow(voice: RoomCallManager): void {
  if (following) return
  following = true
  useCallScreens.setState({ GroupCall: GroupCallOverlay })
  useGroupCall.subscribe(({ call, minimized }) => markCallPip('room', minimized && call !== null))
  const read = () => {
    const call = voice.snapshot()
    const ours = call && !isCabinRoom(call.room) ? call : null
    if (ours === useGroupCall.getState().call) return
    useGroupCall.setState({ call: ours })
    playVoices(ours?.peers ?? [])
  }
  voice.on(read)
  read()
}

/** Enters the call of a group, unless the user is there. Rejects with a text for him. */
export async function enterGroupCall(room: string): Promise<void> {
  const voice = await loadRoomCalls()
  follow(voice)
  const { cabinMicMuted, cabinPtt } = useSettings.getState()
  await voice.join(room, { startMuted: cabinMicMuted || cabinPtt })
}
