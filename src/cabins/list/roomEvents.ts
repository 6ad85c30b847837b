import { emitVoiceNotice, type VoiceExitCode } from '@/cabinmedia/voice/voiceNotices'
import { askForPin } from '@/cabins/list/enterCabin'
import { forgetCabin } from '@/cabins/list/forgetCabin'
import { cabinName, dropCircle } from '@/cabins/list/knownCabins'
import { listAction } from '@/cabins/list/listAction'
import { refresh } from '@/cabins/list/refreshCabins'
import { isRemoving, whileRemoving } from '@/cabins/list/removeCabin'
import { cabinSession } from '@/cabins/ports'
import { refusalText } from '@/cabins/rooms/cabinRooms'
import { destroyMusicRoom, isCreatingMusicRoom } from '@/cabins/rooms/createCabinRoom'
import { isCabinRoom } from '@/core/jid'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { useSession } from '@/core/session/sessionStore'
import { captureSession } from '@/xmpp/client/captureSession'
import { isCircleCabin } from '@/xmpp/rooms/roomJid'
import { type DenialReason, mucCreated, mucDenied, mucDestroyed, mucLost, mucSelfGone } from '@/xmpp/rooms/roomState'

/* What the room service says about cabins that the user didn't ask for. */

const isOpen = (room: string) => cabinSession.snapshot().room === room
const ignored = () => {}

async function onDenied(room: string, reason: DenialReason): Promise<void> {
  const { sameAccount } = captureSession()
  if (isCircleCabin(room)) {
    if (isOpen(room)) await cabinSession.close()
    if (sameAccount()) refresh().catch(ignored)
    return
  }
  const name = cabinName(room)
  const { musicRoom } = cabinSession.snapshot()
  if (!isOpen(room)) {
    if (musicRoom === room) {
      cabinSession.dropHostedMusic(room)
      showToast(refusalText(name, reason))
    } else if (reason === 'members') await forgetCabin(room)
    return
  }
  await cabinSession.close()
  if (!sameAccount()) return
  if (reason === 'pin') return askForPin(room)
  await forgetCabin(room)
  showToast(refusalText(name, reason))
}

async function closeBecause(room: string, code: VoiceExitCode): Promise<void> {
  emitVoiceNotice(room, code)
  await cabinSession.close().catch(ignored)
}

async function onSelfGone(room: string, kicked: boolean): Promise<void> {
  const { sameAccount } = captureSession()
  const name = cabinName(room)
  const wasOpen = isOpen(room)
  if (kicked) dropCircle(room)
  if (wasOpen) await closeBecause(room, kicked ? 'VOICE_CABIN_ACCESS_REMOVED' : 'VOICE_CABIN_DEPARTED')
  if (!sameAccount() || !kicked) return
  if (wasOpen) showToast(`Вас убрали из каюты «${name}»`)
  if (!isCircleCabin(room)) await forgetCabin(room)
}

async function onDestroyed(room: string): Promise<void> {
  const { sameAccount } = captureSession()
  const name = cabinName(room)
  const isCircle = isCircleCabin(room)
  const wasOpen = isOpen(room)
  cabinSession.dropHostedMusic(room)
  if (wasOpen) await closeBecause(room, 'VOICE_CABIN_DESTROYED')
  if (!sameAccount()) return
  if (isCircle) dropCircle(room)
  // That a circle has no cabin any more is news only for whoever talks there.
  if (!isRemoving(room) && (wasOpen || !isCircle)) showToast(`Каюту «${name}» удалили`)
  if (!isCircle) await forgetCabin(room)
}

/** The open one sees to its return itself; of the others the list shows who is inside. */
async function onLost(room: string): Promise<void> {
  if (!isOpen(room)) await refresh()
}

/** Going into a cabin that somebody removed a moment ago makes it anew, empty and open to everybody. */
async function onCreated(room: string): Promise<void> {
  if (isCreatingMusicRoom(room)) return
  const { sameConnection } = listAction()
  log.warn('room', 'вход пересоздал удалённую каюту – сносим', { room })
  await whileRemoving(room, async () => {
    if (isOpen(room)) {
      showToast(`Каюты «${cabinName(room)}» больше нет`) // it went while his server connection was lost
      await closeBecause(room, 'VOICE_CABIN_DESTROYED')
    }
    if (sameConnection())
      await destroyMusicRoom(room).catch((error: unknown) =>
        log.warn('room', 'accidental room destroy failed', { error }),
      )
    if (sameConnection()) await forgetCabin(room)
  })
}

const ofCabins =
  <A extends unknown[]>(react: (room: string, ...args: A) => Promise<void>, stale: string) =>
  (room: string, ...args: A): void => {
    if (isCabinRoom(room) && useSession.getState().jid)
      react(room, ...args).catch((error: unknown) => log.info('room', stale, { error }))
  }

/** The answer stops. */
export function followRoomEvents(): () => void {
  const stops = [
    mucDenied.subscribe(ofCabins(onDenied, 'stale cabin denial ignored')),
    mucDestroyed.subscribe(ofCabins(onDestroyed, 'stale cabin removal ignored')),
    mucSelfGone.subscribe(ofCabins(onSelfGone, 'stale cabin departure ignored')),
    mucLost.subscribe(ofCabins(onLost, 'cabins refresh failed')),
    mucCreated.subscribe(ofCabins(onCreated, 'stale cabin creation ignored')),
  ]
  return () => stops.forEach((stop) => stop())
}
