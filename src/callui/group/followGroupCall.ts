import { loadRoomCalls } from '@/cabinmedia/meshDoor'
import type { RoomCallManager } from '@/cabinmedia/voice/roomCallManager'
import type { RoomCallPeer } from '@/cabinmedia/voice/roomCallSnapshot'
import { tellMuted } from '@/cabinmedia/voice/tellMuted'
import { markCallPip } from '@/callui/bar/callPipDocks'
import { useCallScreens } from '@/callui/callScreens'
import { GroupCallOverlay } from '@/callui/group/GroupCallOverlay'
import { useGroupCall } from '@/callui/group/groupCallView'
import { VoicePlayer } from '@/callui/voicePlayer'
import { muteForTalkElsewhere } from '@/calls/lifecycle/ownTalks'
import { VoiceOwnerTimeout } from '@/calls/voice/voiceOwnership'
import { isCabinRoom } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { findContact } from '@/core/session/contactList'
import { contactOf } from '@/core/session/contactOf'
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
    const { call: before, minimized } = useGroupCall.getState()
    if (ours === before) return
    useGroupCall.setState({ call: ours, minimized: minimized && before !== null }) // the next one begins in full view
    playVoices(ours?.peers ?? [])
  }
  voice.on(read)
  read()
}

/** A wish to be heard ends with its minute: whoever still waits then has turned to something else. */
export const WISH_MS = 60_000

function beHeard(voice: RoomCallManager): void {
  useSettings.getState().patch({ cabinMicMuted: false })
  voice.setMicOn(true)
}

const isEmpty = (room: string) => !contactOf(room)?.callNicks?.length

/** The room names the user last: by then it has told who is in its call. */
function isBack({ conn, contacts }: SessionState, room: string): boolean {
  const { mucNick = '', mucOccupants = [] } = findContact(contacts, room) ?? {}
  return conn === 'online' && mucOccupants.includes(mucNick)
}

/**
 * Enters the call of a group, unless the user is there. A server connection that breaks on the way only delays it, for
 * a minute. Rejects with a text for him. `wish` ends it, also on the way. `micOn`: whether he was heard there before; who
 * comes back calls nobody.
 */
export async function enterGroupCall(
  room: string,
  wish = new AbortController().signal,
  micOn?: boolean,
): Promise<void> {
  const until = Date.now() + WISH_MS
  const begins = useSession.getState().conn === 'online' && isEmpty(room)
  const { sameAccount } = captureSession()
  const voice = await loadRoomCalls()
  follow(voice)
  const isSettled = () => wish.aborted || !sameAccount() || voice.currentRoom !== null || voice.busyElsewhere(room)
  if (!begins && micOn === undefined) muteForTalkElsewhere()
  let joining = false
  const stop = () => void (joining && voice.leave())
  wish.addEventListener('abort', stop)
  try {
    while (!wish.aborted) {
      const { sameConnection } = captureSession()
      let isUnheard = false // the line may be dead for half a minute before anybody notices
      const isBroken = () => isUnheard || !sameConnection() || useSession.getState().conn !== 'online'
      joining = true
      // Who was silent in his last talk stays so among those who talk. Who calls the others wants to be heard.
      const isHeard = micOn ?? (begins || !useSettings.getState().cabinMicMuted)
      const options = { startMuted: !isHeard, ...(micOn !== undefined && { silent: true }) }
      await voice.join(room, options).catch((error: unknown) => {
        isUnheard = error instanceof VoiceOwnerTimeout
        if (!isBroken() && !wish.aborted) throw error
      })
      joining = false
      const isIn = voice.currentRoom === room
      if (isIn && !isHeard && micOn === undefined) tellMuted(() => beHeard(voice))
      if (!isBroken() || isSettled()) return
      showToast('Нет связи. Войдём в звонок, если она вернётся в течение минуты.')
      const isThere = await untilSession((session) => isSettled() || isBack(session, room), until - Date.now())
      if (isSettled()) return
      if (!isThere || Date.now() >= until) throw new Error(LINE_BROKE) // a device that slept comes back late
      if (!begins && isEmpty(room)) throw new Error('В звонке уже никого нет. Нажмите ещё раз, чтобы начать новый.')
    }
  } finally {
    wish.removeEventListener('abort', stop)
  }
}
