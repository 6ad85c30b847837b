import { loadRoomCalls } from '@/cabinmedia/meshDoor'
import type { RoomCallManager } from '@/cabinmedia/voice/roomCallManager'
import type { RoomCallPeer } from '@/cabinmedia/voice/roomCallSnapshot'
import { markCallPip } from '@/callui/bar/callPipDocks'
import { useCallScreens } from '@/callui/callScreens'
import { GroupCallOverlay } from '@/callui/group/GroupCallOverlay'
import { useGroupCall } from '@/callui/group/groupCallView'
import { VoicePlayer } from '@/callui/voicePlayer'
import { isCabinRoom } from '@/core/jid'
import { findContact } from '@/core/session/contactList'
import type { SessionState } from '@/core/session/sessionState'
import { useSession } from '@/core/session/sessionStore'
import { untilSession } from '@/core/session/untilSession'
import { useSettings } from '@/core/settings/settingsStore'
import { captureSession, LINE_BROKE } from '@/xmpp/client/captureSession'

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

/** As long as the call would be held for somebody who is in. */
const LINE_WAIT_MS = 60_000

/**
 * Enters the call of a group, unless the user is there. A server connection that breaks on the way only delays it.
 * Rejects with a text for him.
 */
export async function enterGroupCall(room: string): Promise<void> {
  const voice = await loadRoomCalls()
  follow(voice)
  const { sameAccount, sameConnection } = captureSession()
  const { cabinMicMuted, cabinPtt } = useSettings.getState()
  const isBroken = () => !sameConnection() || useSession.getState().conn !== 'online'
  await voice.join(room, { startMuted: cabinMicMuted || cabinPtt }).catch((error: unknown) => {
    if (!isBroken()) throw error
  })
  const isSettled = () => !sameAccount() || voice.currentRoom !== null || voice.busyElsewhere(room)
  if (!isBroken() || isSettled()) return
  const isBack = ({ conn, contacts }: SessionState) =>
    conn === 'online' && findContact(contacts, room)?.mucJoined === true
  if (!(await untilSession(isBack, LINE_WAIT_MS))) throw new Error(LINE_BROKE)
  if (!isSettled()) await enterGroupCall(room)
}
