import { cabinVoiceMixer } from '@/cabinmedia/mixer/voiceMixer'
import { stopRoomScreens } from '@/cabinmedia/meshDoor'
import { roomCallManager } from '@/cabinmedia/voice/roomCallManager'
import type { Asker } from '@/cabins/ports'
import { resetCabinModeration } from '@/cabins/moderation/watchModeration'
import { log } from '@/core/log/logger'
import { requestGeneration } from '@/core/requestGeneration'
import { wait } from '@/core/wait'
import { musicPlayer } from '@/music/player/musicPlayer'
import {
  type CabinMusic,
  type CabinStay,
  cabinStay,
  changed,
  musicsOf,
  setCabinStay,
} from '@/music/session/cabinSession'
import { restMusicSoon } from '@/music/session/restMusicSoon'
import { leaveCabinVoice } from '@/music/voice/joinVoice'
import { keepDeafSilence } from '@/music/voice/microphoneRules'
import { distrustRoster } from '@/music/voice/presenceCues'

/** The others would press dead buttons until the host counts as gone; but nobody wants to wait for them for long. */
const HAND_ON_MS = 1000

/** Lets the next host take over, before the user goes elsewhere. Never fails. */
export const handOnSoon = (music: CabinMusic): Promise<void> =>
  Promise.race([music.handOn().catch(() => {}), wait(HAND_ON_MS)])

/** The cabin that is being opened; closing ends that too. */
export const openings = requestGeneration()

/** Closes the open cabin; the user stays in its room. `next`: the one where he goes. */
export function closeCabin(next?: string): Promise<void> {
  openings.retire()
  const stay = cabinStay()
  if (!stay) {
    resetCabinModeration()
    return Promise.resolve()
  }
  stay.closing ??= close(stay, next)
  return stay.closing
}

async function close(stay: CabinStay, next?: string): Promise<void> {
  const { room } = stay
  distrustRoster()
  log.info('music', 'room close', { room })
  if (roomCallManager.currentRoom === room) roomCallManager.setMicOn(false)
  await handOnSoon(stay.music)
  if (cabinStay() !== stay) return
  await stopRoomScreens().catch((error: unknown) => log.warn('music', 'screen stop before leave failed', error))
  if (cabinStay() !== stay) return
  await leaveCabinVoice()
  if (cabinStay() === stay) endStay(stay, next)
}

/** Nothing of the stay sounds, listens or ticks any more. */
function endStay(stay: CabinStay, next?: string): void {
  keepDeafSilence(stay)
  for (const undo of stay.cleanUps.splice(0)) undo()
  for (const music of musicsOf(stay)) music.end(next)
  setCabinStay(null)
  musicPlayer.reset()
  restMusicSoon()
  musicPlayer.setMuted(false)
  cabinVoiceMixer.reset()
  resetCabinModeration()
  roomCallManager.setMicrophoneGate(null)
  changed()
}

/** The account is gone: nobody is told anything. */
export function forgetSession(): void {
  openings.retire()
  const stay = cabinStay()
  if (!stay) return
  leaveCabinVoice().catch(() => {})
  endStay(stay)
}

export const leaveWarning = (): string | null => cabinStay()?.music.leaveWarning() ?? null

export function leaveQuestion(): string | null {
  const warning = leaveWarning()
  return warning && `${warning} Выйти?`
}

/** Closes the cabin when the user agrees; false when he declined, or another one is open by then. */
export async function leaveCabin(ask?: Asker): Promise<boolean> {
  const stay = cabinStay()
  if (!stay) return true
  const question = leaveQuestion()
  if (question && ask && !(await ask(question))) return false
  if (cabinStay() !== stay) return false
  await closeCabin()
  return true
}
