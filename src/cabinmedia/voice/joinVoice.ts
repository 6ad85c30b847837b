import { wait } from '@/core/wait'
import { watchMicrophoneSettings } from '@/cabinmedia/microphone/microphoneSettings'
import { prepareCabinMicrophone } from '@/cabinmedia/microphone/microphoneRouting'
import { captureMicrophone } from '@/cabinmedia/microphone/openMicrophone'
import { armMicEnded } from '@/cabinmedia/microphone/switchMicrophone'
import { mayUseMicrophone } from '@/cabinmedia/microphone/microphoneGate'
import { hasLiveMicrophone, setMicrophoneTracksEnabled } from '@/cabinmedia/microphone/outboundMicrophone'
import { silentAudioTrack } from '@/cabinmedia/microphone/silentTrack'
import { mujiElement, preparingElement } from '@/cabinmedia/presence/cabinElement'
import { sendCabinPresence, setVoicePresenceRoom } from '@/cabinmedia/presence/sendCabinPresence'
import { setCabinScreenRoom } from '@/cabinmedia/state/cabinMediaState'
import { beginCallAudio } from '@/cabinmedia/voice/callAudioUse'
import { callInTurn } from '@/cabinmedia/voice/callInTurn'
import {
  captureTurn,
  currentStay,
  isCurrentStay,
  newStay,
  preparingMembers,
  readyMembers,
  setCurrentStay,
} from '@/cabinmedia/voice/currentStay'
import { ELSEWHERE_NOTICE, followConnection, forgetDrop, onConnectionLost } from '@/cabinmedia/voice/connectionLoss'
import { cleanUpStay, leaveForPersonalCall, leaveVoice } from '@/cabinmedia/voice/leaveVoice'
import { followCompany } from '@/cabinmedia/voice/leftAlone'
import { followMembers } from '@/cabinmedia/voice/membership'
import { connectPeer } from '@/cabinmedia/voice/offerAndAnswer'
import { followTrust } from '@/cabinmedia/voice/followTrust'
import type { JoinOptions, Stay } from '@/cabinmedia/voice/stay'
import { emitVoice, onRoomCall } from '@/cabinmedia/voice/voiceEvents'
import { hasCabinVoiceRoom } from '@/cabinmedia/voice/voiceLimit'
import { emitVoiceNotice } from '@/cabinmedia/voice/voiceNotices'
import { accountIceServers } from '@/calls/ice/accountServers'
import { hasTurn } from '@/calls/ice/iceServers'
import { callController } from '@/calls/lifecycle/callController'
import { tellOwnRoomTalk } from '@/calls/lifecycle/ownTalks'
import { callReport, startCallReport } from '@/calls/report/callReport'
import { isVoiceHere, startVoiceOwnership, type VoiceLoss } from '@/calls/voice/voiceOwnership'
import { bareJid, CABIN_VOICE_LIMIT, isCabinRoom } from '@/core/jid'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { keepStreamIfCurrent } from '@/core/requestGeneration'
import { serverNow } from '@/core/serverTime'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { captureSession } from '@/xmpp/client/captureSession'
import { KEYS_ELSEWHERE, keysPlace } from '@/xmpp/client/keysElsewhere'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'
import { mucDestroyed, mucSelfGone } from '@/xmpp/rooms/roomState'
import { sendChatMessage } from '@/xmpp/sending/sendText'

/** Members who enter at the same time are waited for that long, and no more. */
const PEER_SETTLE_WAIT_MS = 1500
const SETTLE_LOOK_MS = 250
const LOGIN_RENEWAL_MS = 3_600_000

/** The entry ended before it was done, and nobody needs to hear of it. */
class EntryCancelled extends Error {
  override readonly name = 'EntryCancelled'
}

function requirePlace({ room, myNick }: Stay): void {
  const { callNicks = [], callPreparingNicks = [] } = contactOf(room) ?? {}
  if (!hasCabinVoiceRoom(callNicks, callPreparingNicks, myNick))
    throw new Error(`В звонке уже ${CABIN_VOICE_LIMIT} участников`)
}

/** Enters the voice of a room that the user is in. Rejects with a text for the user; settles quietly when overtaken. */
export async function joinVoice(jid: string, options: JoinOptions = {}): Promise<void> {
  const room = bareJid(jid)
  const before = currentStay()
  if (before?.room === room) return
  if (keysPlace().elsewhere) throw new Error(KEYS_ELSEWHERE)
  if (before) {
    const { sameConnection } = captureSession()
    const leaving = leaveForPersonalCall()
    const isLast = captureTurn()
    await leaving
    if (!isLast() || !sameConnection()) return
  }
  forgetDrop()
  const { mucJoined, mucNick } = contactOf(room) ?? {}
  if (!mucJoined || !mucNick) throw new Error('Мы не в группе')
  const stay = newStay(room, mucNick, options, (nick) => void connectPeer(stay, nick))
  requirePlace(stay)
  setCurrentStay(stay)
  try {
    await enter(stay)
  } catch (error) {
    if (currentStay() !== stay) return // whoever came after has cleaned up
    setCurrentStay(null)
    const { entered } = stay
    cleanUpStay(stay)
    emitVoice()
    if (entered) {
      useSession.getState().setMucCallState(room, mucNick, false)
      await sendCabinPresence(room).catch(() => {})
    }
    if (!(error instanceof EntryCancelled)) throw error
    log.info('call', '[room] join cancelled', { room })
    callReport('info', 'вход прерван')
  }
}

function onVoiceLost(stay: Stay, reason: VoiceLoss): void {
  const { room, joining, ownership } = stay
  if (!isCurrentStay(stay)) return
  if (reason === 'connection' && joining) return // the entry ends at its next step, and is tried again
  if (reason === 'connection' && isCabinRoom(room) && ownership?.resume) return onConnectionLost(stay)
  if (isCabinRoom(room))
    emitVoiceNotice(room, reason === 'replaced' ? 'VOICE_OWNERSHIP_REPLACED' : 'VOICE_OWNERSHIP_LOST')
  if (reason === 'replaced' && !isVoiceHere()) showToast(ELSEWHERE_NOTICE)
  leaveForPersonalCall().catch((error: unknown) => log.warn('call', '[room] voice replacement cleanup failed', error))
}

function holdsPersonalCall(): boolean {
  const { state, direction } = callController.current ?? {}
  const asks = direction === 'outgoing' && (state === 'proposing' || state === 'ringing')
  return state === 'connecting' || state === 'active' || asks
}

async function enter(stay: Stay): Promise<void> {
  const { room, myNick, options } = stay
  const { client, sameConnection } = captureSession()
  const localJid = getLocalJid()
  const speaks = () => !options.startMuted && !options.listenOnly && stay.microphoneOffs === 0 && mayUseMicrophone(room)
  const isStill = () =>
    isCurrentStay(stay) && sameConnection() && getLocalJid() === localJid && stay.ownership?.current() !== false
  /** After each wait. Once the room has heard of the user, his microphone's button counts, not how he came. */
  const check = () => {
    if (!isStill()) throw new EntryCancelled()
    if (!stay.entered && !speaks()) setMicrophoneTracksEnabled(stay, false)
  }

  startCallReport(`Групповой звонок ${room}`)
  callReport('info', `я ${myNick}`)
  if (!client) throw new Error('Нет соединения')
  const servers = accountIceServers()
  const ownership = await startVoiceOwnership('room', (reason) => onVoiceLost(stay, reason), isCabinRoom(room))
  if (!isCurrentStay(stay)) ownership.release()
  else stay.ownership = ownership
  check()
  if (holdsPersonalCall()) throw new Error('Не удалось завершить предыдущий звонок')

  watchMicrophoneSettings(stay)
  await openLocalStream(stay, isStill)
  check()
  stay.iceServers = await servers
  check()

  stay.entered = true
  setCabinScreenRoom(room)
  stay.micOn = speaks() && hasLiveMicrophone(stay)
  setMicrophoneTracksEnabled(stay, stay.micOn)
  beginCallAudio(stay, hasLiveMicrophone(stay))
  requirePlace(stay)
  const session = useSession.getState()
  await sendCabinPresence(room, preparingElement())
  check()
  setVoicePresenceRoom(room, true)
  session.setMucCallState(room, myNick, true, true)
  log.marker('ROOM_CALL_JOIN_PREP', { room })
  callReport('info', 'preparing: готовим медиа')

  await waitForPreparing(stay)
  check()
  requirePlace(stay)
  followMembers(stay) // before the others hear of us, and call
  tellMicrophone(stay)
  await sendCabinPresence(room, mujiElement(room))
  check()
  session.setMucCallState(room, myNick, true)
  const ready = readyMembers(stay)
  log.marker('ROOM_CALL_JOINED', { room })
  callReport('ok', `вошли в звонок, готовых пиров: ${ready.length}`)

  stay.joining = false
  followTrust(stay)
  followConnection(stay)
  followCompany(stay)
  followRoom(stay)
  keepRelayLogin(stay)
  if (!ownership.coordinated) tellOnceHeard(stay)
  emitVoice()
  if (ready.length === 0 && !options.silent) announceSoon(stay)
  for (const nick of ready) void callInTurn(stay, nick)
}

/** The login for the relay lasts a day, and some talk for longer: newcomers would reach them only directly. */
function keepRelayLogin(stay: Stay): void {
  const renewal = setInterval(async () => {
    const servers = await accountIceServers()
    if (hasTurn(servers)) stay.iceServers = servers
  }, LOGIN_RENEWAL_MS)
  stay.cleanUps.push(() => clearInterval(renewal))
}

/** The microphone, or silence for somebody who only listens. */
async function openLocalStream(stay: Stay, isStill: () => boolean): Promise<void> {
  const mayOpen = () => !stay.options.listenOnly && mayUseMicrophone(stay.room)
  if (mayOpen()) {
    const stream = await captureMicrophone(stay.room)
    const isWanted = () => isStill() && mayOpen()
    const cabin = isWanted() ? await prepareCabinMicrophone(stay, stream) : null
    if (keepStreamIfCurrent(stream, isWanted)) {
      stay.localStream = stream
      stay.microphone.cabin = cabin
      armMicEnded(stay)
      return
    }
    cabin?.close()
  }
  if (!isStill()) throw new EntryCancelled()
  stay.listenerTrack = silentAudioTrack()
  stay.localStream = new MediaStream(stay.listenerTrack ? [stay.listenerTrack] : [])
}

async function waitForPreparing(stay: Stay): Promise<void> {
  const until = Date.now() + PEER_SETTLE_WAIT_MS
  while (isCurrentStay(stay) && preparingMembers(stay).length > 0) {
    if (Date.now() >= until) {
      log.info('call', '[room] peers still preparing after wait - joining anyway')
      return
    }
    await wait(SETTLE_LOOK_MS)
  }
}

/** Whoever is put out of a group mustn't go on speaking to it; cabins see to this themselves. */
function followRoom(stay: Stay): void {
  if (isCabinRoom(stay.room)) return
  const leave = (room: string) => {
    if (room === stay.room && isCurrentStay(stay)) void leaveVoice()
  }
  stay.cleanUps.push(mucSelfGone.subscribe(leave), mucDestroyed.subscribe(leave))
}

/** In a group's call everybody sees who is muted. Cabins see to this themselves. */
function tellMicrophone(stay: Stay): void {
  const { room } = stay
  if (isCabinRoom(room)) return
  let told = stay.micOn
  const tell = () => {
    if (stay.micOn === told || stay.offline) return
    told = stay.micOn
    sendCabinPresence(room, mujiElement(room, true)).catch(() => {}) // the next one tells it
  }
  stay.cleanUps.push(onRoomCall(tell))
}

/**
 * The user's other devices leave their voice, or two rooms would hear him. After the presence: one in the same room has
 * left by that, and stays with the music.
 */
function tellOnceHeard(stay: Stay): void {
  const tell = () => {
    if (!stay.micOn) return
    stop()
    tellOwnRoomTalk()
  }
  const stop = onRoomCall(tell)
  stay.cleanUps.push(stop)
}

/** Whoever met the wrong button hangs up sooner, and has called nobody. */
const REGRET_MS = 4000

function announceSoon(stay: Stay): void {
  const timer = setTimeout(() => {
    if (!stay.announced) announceInChat().catch((error: unknown) => log.warn('call', '[room] announce failed', error))
  }, REGRET_MS)
  stay.cleanUps.push(() => clearTimeout(timer))
}

const INVITATION = 'Начался групповой звонок. Нажмите «Войти в звонок» в шапке этого чата.'
/** Whoever waits for longer calls once more: it rings on their phones. */
const FRESH_MS = 3 * 60_000

/** Whether the chat ends with it, as everybody there sees. */
function isJustInvited(room: string): boolean {
  const { mine, body, ts, receipt } = messagesWith(room).at(-1) ?? {}
  return mine === true && body === INVITATION && receipt !== 'failed' && serverNow() - ts! < FRESH_MS
}

/** Invites the group into its call. */
export async function announceInChat(): Promise<void> {
  const stay = currentStay()
  if (!stay?.entered) return
  stay.awaitsFirstSince = Date.now()
  emitVoice()
  if (stay.announced && isJustInvited(stay.room)) return
  stay.announced = true
  log.marker('ROOM_CALL_ANNOUNCE', { room: stay.room })
  callReport('info', 'в чат группы: начался групповой звонок')
  await sendChatMessage(stay.room, INVITATION, { queue: false })
}
