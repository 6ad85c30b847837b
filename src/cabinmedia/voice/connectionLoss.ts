import { roomPin } from '@/cabinmedia/ports'
import { mujiElement } from '@/cabinmedia/presence/cabinElement'
import { onMujiPresence } from '@/cabinmedia/presence/readRoomVoice'
import { sendCabinPresence, setVoicePresenceRoom } from '@/cabinmedia/presence/sendCabinPresence'
import { queueDeliver, setComputerSoundEnabled } from '@/cabinmedia/microphone/computerSound'
import { mayUseMicrophone } from '@/cabinmedia/microphone/microphoneGate'
import { setMicrophoneTracksEnabled } from '@/cabinmedia/microphone/outboundMicrophone'
import { stopOwnScreen } from '@/cabinmedia/meshDoor'
import { cabinScreenState } from '@/cabinmedia/state/cabinMediaState'
import { onLongSleep } from '@/cabinmedia/state/longSleep'
import { isCurrentStay } from '@/cabinmedia/voice/currentStay'
import { cancelInitialRetry } from '@/cabinmedia/voice/failures'
import { leaveVoice } from '@/cabinmedia/voice/leaveVoice'
import { dropAbsentMembers } from '@/cabinmedia/voice/membership'
import { flushLocalIce } from '@/cabinmedia/voice/peers'
import { recoverPeer } from '@/cabinmedia/voice/recovery'
import type { PeerSession } from '@/cabinmedia/voice/peerSession'
import type { Stay } from '@/cabinmedia/voice/stay'
import { emitVoice } from '@/cabinmedia/voice/voiceEvents'
import { emitVoiceNotice } from '@/cabinmedia/voice/voiceNotices'
import { callReport } from '@/calls/report/callReport'
import { VOICE_HOLD_MS, VOICE_RESUME_WINDOW_MS, type VoiceReturn } from '@/calls/voice/voiceOwnership'
import { countOf } from '@/core/countOf'
import { isCabinRoom } from '@/core/jid'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { wait } from '@/core/wait'
import { hurryReconnects } from '@/xmpp/client/sessionRuntime'
import { joinMuc } from '@/xmpp/rooms/joinRoom'
import { mucLost } from '@/xmpp/rooms/roomState'

const cabinDropNotice = () =>
  `Связь пропала на ${countOf(VOICE_RESUME_WINDOW_MS / 1000, 'секунду', 'секунды', 'секунд')} – вы вышли из голоса`
/** How long a group's call is held offline. */
const ROOM_HOLD_MS = 60_000
const ASK_AGAIN_MS = 1000
/** A timer that rings so much too late was asleep. */
const SHORTEST_SLEEP_MS = 5000
const ROOM_DROP_NOTICE = 'Связь пропала больше минуты – вы вышли из голоса'
export const ELSEWHERE_NOTICE = 'Вы говорите с другого устройства – здесь вы вышли из голоса'
const SLEPT_NOTICE = 'Устройство спало больше пяти минут – вы вышли из голоса'
const ROOM_REJOIN_FAILED_NOTICE = 'Не удалось вернуться в комнату – вы вышли из голоса'

const isOnline = () => useSession.getState().conn === 'online'

let forcedOut = false
/** Whether the last voice ended of a lost server connection: nobody enters again on his own then. */
export const leftOnDrop = (): boolean => forcedOut

/** Where he was heard until then, and believes that he still is. */
let lostIn: string | undefined
export const hasLostVoice = (room: string): boolean => lostIn === room

export function forgetDrop(): void {
  forcedOut = false
  lostIn = undefined
}

onMujiPresence((room, _nick, { elsewhere }) => {
  if (!elsewhere || !hasLostVoice(room)) return
  lostIn = undefined
  emitVoice()
})

function noticeCode(text: string) {
  if (text === ELSEWHERE_NOTICE) return 'VOICE_OWNERSHIP_REPLACED'
  return text === cabinDropNotice() ? 'VOICE_RECONNECT_TIMEOUT' : 'VOICE_REJOIN_FAILED'
}

/** A way out that the user didn't choose: what he shows ends too, or people would see his mails all evening. */
async function leaveWithNotice({ room }: Stay, text: string): Promise<void> {
  const screen = cabinScreenState()
  const showed = screen.sharing && screen.room === room
  if (isCabinRoom(room)) emitVoiceNotice(room, noticeCode(text))
  log.warn('call', '[room] leaving voice', text)
  callReport('error', text)
  forcedOut = true
  lostIn = text === ELSEWHERE_NOTICE ? undefined : room
  showToast(showed ? `${text}, показ экрана остановлен` : text)
  await Promise.all([leaveVoice(), showed && stopOwnScreen()])
}

/** A device that slept had no time to come back: it gets it now. */
const sleptThrough = (deadline: number) => Date.now() - deadline >= SHORTEST_SLEEP_MS

/** Nobody may hear or see the user while the server may have given his voice to another device. */
function parkMedia(stay: Stay): void {
  setMicrophoneTracksEnabled(stay, false)
  setComputerSoundEnabled(stay, false)
  const senders = [...stay.peers.values()].flatMap(({ webrtc }) => webrtc.pc.getSenders())
  for (const { track } of senders)
    if (track?.kind === 'video' && track.enabled) {
      track.enabled = false
      stay.parkedVideoTracks.add(track)
    }
}

function unparkMedia(stay: Stay): void {
  setMicrophoneTracksEnabled(stay, stay.micOn && mayUseMicrophone(stay.room))
  setComputerSoundEnabled(stay, true)
  for (const track of stay.parkedVideoTracks) track.enabled = true
  stay.parkedVideoTracks.clear()
}

/** The connection to the server is lost: the voices themselves may go on, so they are held for a while. */
export function onConnectionLost(stay: Stay): void {
  if (!isCurrentStay(stay) || stay.dropTimer !== undefined) return
  stay.offline = true
  holdVoice(stay)
  if (isCabinRoom(stay.room) && stay.ownership?.resume) parkMedia(stay)
  for (const peer of stay.peers.values()) cancelInitialRetry(peer)
  log.warn('call', '[room] connection lost – holding voice', { room: stay.room })
  callReport('warn', 'связь с сервером пропала – держим голос')
  emitVoice()
  // After a sleep the right to speak lapses on a server connection that stands.
  if (isOnline()) void onConnectionBack(stay)
}

function holdVoice(stay: Stay): void {
  const cabin = isCabinRoom(stay.room)
  const holdMs = cabin ? VOICE_HOLD_MS : ROOM_HOLD_MS
  const deadline = Date.now() + holdMs
  hurryReconnects(deadline)
  if (cabin) stay.reconnectDeadline = deadline
  clearTimeout(stay.dropTimer)
  stay.dropTimer = setTimeout(() => {
    if (!isCurrentStay(stay) || !stay.offline || stay.resuming) return // connected again: the server decides
    if (cabin && sleptThrough(deadline)) holdVoice(stay)
    else void leaveWithNotice(stay, cabin ? cabinDropNotice() : ROOM_DROP_NOTICE)
  }, holdMs)
}

/** Asks a slow server for the right to speak until it answers, or the connection breaks again. */
async function regainVoice(stay: Stay): Promise<VoiceReturn | undefined> {
  for (;;) {
    const answer = await stay.ownership?.resume?.()
    if (answer !== 'unheard' || !isOnline() || !isCurrentStay(stay)) return answer
    await wait(ASK_AGAIN_MS)
  }
}

async function onConnectionBack(stay: Stay): Promise<void> {
  if (!isCurrentStay(stay) || !stay.offline || stay.resuming) return
  if (stay.reconnectDeadline !== undefined) {
    if (sleptThrough(stay.reconnectDeadline)) holdVoice(stay)
    const deadline = stay.reconnectDeadline
    if (Date.now() >= deadline) return leaveWithNotice(stay, cabinDropNotice())
    stay.resuming = true
    const answer = await regainVoice(stay)
    stay.resuming = false
    if (!isCurrentStay(stay) || stay.reconnectDeadline !== deadline) return
    if (answer === 'replaced') return leaveWithNotice(stay, ELSEWHERE_NOTICE)
    if (answer === 'refused') return leaveWithNotice(stay, ROOM_REJOIN_FAILED_NOTICE)
    if (answer === 'unheard') {
      if (Date.now() >= deadline) await leaveWithNotice(stay, cabinDropNotice())
      return // until the server connection is back once more
    }
    stay.reconnectDeadline = undefined
  }
  clearTimeout(stay.dropTimer)
  stay.dropTimer = undefined
  hurryReconnects(0)
  stay.offline = false
  await resumeAfterReconnect(stay)
}

const isJoined = ({ room }: Stay) => contactOf(room)?.mucJoined === true

/** False when it isn't wanted any more. */
async function rejoin(stay: Stay, isStale: () => boolean): Promise<boolean> {
  const { room, myNick: nick, options } = stay
  if (options.rejoinMuc) await options.rejoinMuc(room)
  else {
    const password = await roomPin(room).catch(() => undefined)
    if (isStale()) return false
    await joinMuc(room, { nick, ...(password && { password }) })
  }
  if (isStale()) return false
  if (!isJoined(stay)) throw new Error('The room refused')
  await sendCabinPresence(room, mujiElement(room))
  return !isStale()
}

async function resumeAfterReconnect(stay: Stay): Promise<void> {
  const { room, myNick, ownership } = stay
  const isStale = () => !isCurrentStay(stay) || stay.offline
  log.marker('ROOM_CALL_RESUME', { room })
  callReport('info', 'связь вернулась – возвращаемся в комнату')
  try {
    if (!(await rejoin(stay, isStale))) return
  } catch (error) {
    if (isStale()) return
    log.warn('call', '[room] rejoin after reconnect failed', error)
    return leaveWithNotice(stay, ROOM_REJOIN_FAILED_NOTICE)
  }
  if (ownership?.resume && ownership.current()) unparkMedia(stay)
  setVoicePresenceRoom(room, true)
  useSession.getState().setMucCallState(room, myNick, true)
  callReport('ok', 'снова в комнате')
  dropAbsentMembers(stay)
  const held = [...stay.peers.values()] // a repair may put a new one beside them
  for (const peer of held) if (!peer.away) resumePeer(peer)
  queueDeliver()
  emitVoice()
}

function resumePeer(peer: PeerSession): void {
  flushLocalIce(peer)
  const { needsRecovery, everConnected, recovering, jingleReady, state, webrtc } = peer
  const broken = everConnected && ['failed', 'disconnected'].includes(webrtc.pc.connectionState)
  if (needsRecovery || broken) recoverPeer(peer, 'после обрыва связи', true)
  else if (!recovering && (state === 'failed' || (!everConnected && !jingleReady)))
    recoverPeer(peer, 'сессия не сложилась', true)
}

/** Watches the server connection while the user is in voice. */
export function followConnection(stay: Stay): void {
  let online = isOnline()
  const leaveAfterLongSleep = onLongSleep(
    () => isCurrentStay(stay),
    () => void leaveWithNotice(stay, SLEPT_NOTICE),
  )
  stay.cleanUps.push(
    () => {
      clearTimeout(stay.dropTimer)
      hurryReconnects(0)
    },
    useSession.subscribe(({ conn }) => {
      if (online === (conn === 'online')) return
      online = conn === 'online'
      leaveAfterLongSleep()
      if (online) void onConnectionBack(stay)
      else onConnectionLost(stay)
    }),
    onMujiPresence((room, _nick, { elsewhere }) => {
      if (room === stay.room && elsewhere) void leaveWithNotice(stay, ELSEWHERE_NOTICE)
    }),
    mucLost.subscribe((room) => {
      if (room === stay.room && !stay.offline) void resumeAfterReconnect(stay)
    }),
  )
}
