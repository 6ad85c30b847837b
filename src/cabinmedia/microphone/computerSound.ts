import { type RobotTarget, robotStream } from '@/cabinmedia/ports'
import { onMujiPresence } from '@/cabinmedia/presence/readRoomVoice'
import { memberSendsRobot, onCabinScreenState } from '@/cabinmedia/state/cabinMediaState'
import { setTresicSource } from '@/cabinmedia/state/computerSoundFlag'
import { enteredStay, isCurrentStay, occupantJid } from '@/cabinmedia/voice/currentStay'
import { resendPresence } from '@/cabinmedia/voice/resendPresence'
import type { Stay } from '@/cabinmedia/voice/stay'
import { emitVoice } from '@/cabinmedia/voice/voiceEvents'
import { bareJid, isCabinRoom } from '@/core/jid'
import { log } from '@/core/log/logger'
import { useSession } from '@/core/session/sessionStore'
import { taskQueue } from '@/core/taskQueue'

interface Sending {
  stay: Stay
  stream: MediaStream
  undo: (() => void)[]
}

const inOrder = taskQueue()
let sending: Sending | null = null
let deliveryWaits = false

/** Offline nobody can say: until it is back or given up, the voice is held. */
const holdsVoice = (stay: Stay) => isCurrentStay(stay) && (stay.ownership?.current() !== false || stay.offline)

/** Whether the computer's sound is on its way to the members. */
export const computerSoundActive = (): boolean => sending !== null

/** True as long as the same stay in the voice of a cabin goes on, also while its server connection is lost. */
export function computerSoundGuard(room?: string): () => boolean {
  const stay = enteredStay()
  if (!stay || stay.joining || !isCabinRoom(stay.room) || (room && bareJid(room) !== stay.room)) return () => false
  return () => holdsVoice(stay)
}

/** Everybody in voice whose program can play it. */
function robotTargets(stay: Stay): RobotTarget[] {
  const routeOf = (nick: string) => useSession.getState().resolveMucOccupantResource(stay.room, nick)
  return [...stay.readyNicks].flatMap((nick) => {
    const route = routeOf(nick)
    if (!route || !memberSendsRobot(stay.room, nick)) return []
    return [{ nick, occupantJid: occupantJid(stay, nick), route, isCurrent: () => routeOf(nick) === route }]
  })
}

async function deliverComputerSound(guard: () => boolean = () => true): Promise<boolean> {
  const mine = sending
  const track = mine?.stream.getAudioTracks()[0]
  if (!mine || !track) return false
  const { stay, stream } = mine
  const isStill = () => guard() && sending === mine && holdsVoice(stay) && track.readyState === 'live'
  if (!isStill()) return false
  if (stay.offline) return true // nobody is known to be there: the return brings it to everybody
  await robotStream.syncSending(stay.room, stream, robotTargets(stay), isStill, stay.readyNicks.size > 0)
  if (isStill()) return true
  robotStream.stopSending()
  return false
}

/** Members come, go and change; one delivery serves all that happened before it. */
export function queueDeliver(): void {
  if (!sending || deliveryWaits) return
  deliveryWaits = true
  inOrder(() => {
    deliveryWaits = false
    return deliverComputerSound()
  }).catch((error: unknown) => log.warn('call', '[room] computer sound', error))
}

/** Sends it beside the voices. True when that began. */
export const setComputerSound = (stream: MediaStream, guard: () => boolean): Promise<boolean> =>
  inOrder(async () => {
    const stay = enteredStay()
    const isSound = stream.getAudioTracks()[0]?.readyState === 'live' && stream.getVideoTracks().length === 0
    if (!stay || !guard() || sending || !isSound) return false
    const mine = (sending = { stay, stream, undo: [onCabinScreenState(queueDeliver), onMujiPresence(queueDeliver)] })
    const isDelivered = await deliverComputerSound(guard).catch((error: unknown) => {
      log.warn('call', '[room] computer sound', error)
      return false
    })
    if (!isDelivered) {
      if (sending === mine) stopSending(stay)
      return false
    }
    setTresicSource(true)
    tellRoom()
    return true
  })

export const clearComputerSound = (stream: MediaStream): Promise<void> =>
  inOrder(() => {
    if (sending?.stream === stream) {
      stopSending(sending.stay)
      tellRoom()
    }
    return Promise.resolve()
  })

function stopSending(stay: Stay): void {
  releaseComputerSound(stay)
  robotStream.stopSending()
}

/** Silences what is being sent, or lets it be heard again. */
export function setComputerSoundEnabled(stay: Stay, on: boolean): void {
  if (sending?.stay === stay) for (const track of sending.stream.getAudioTracks()) track.enabled = on
}

/** Nothing of that stay is delivered any more. */
export function releaseComputerSound(stay: Stay): void {
  if (sending?.stay !== stay) return
  for (const undo of sending.undo) undo()
  sending = null
}

function tellRoom(): void {
  resendPresence().catch(() => {}) // the next presence says it
  emitVoice()
}
