import { cabinVoiceMixer } from '@/cabinmedia/mixer/voiceMixer'
import { cabinScreenState, setCabinSelfSignals } from '@/cabinmedia/state/cabinMediaState'
import { roomCallManager } from '@/cabinmedia/voice/roomCallManager'
import { tellMuted } from '@/cabinmedia/voice/tellMuted'
import { cabinModerationState, isVoiceMutedByModerator, mayUseMicrophone } from '@/cabins/moderation/moderationState'
import { refreshCabinModeration } from '@/cabins/moderation/watchModeration'
import { playRadioBlip } from '@/core/notify/sounds'
import { setFields } from '@/core/setFields'
import { useSettings } from '@/core/settings/settingsStore'
import { wait } from '@/core/wait'
import { musicPlayer } from '@/music/player/musicPlayer'
import { isCutOff, nickOf } from '@/music/session/cabinPeople'
import { type CabinStay, cabinStay, changed, isCabinOpen, updateStay } from '@/music/session/cabinSession'
import { refreshCueVolume } from '@/music/voice/presenceCues'

/* When the microphone of the open cabin is on. The voice itself does the switching. */

const MODERATION_NOTICE = 'Микрофон пока недоступен: проверьте модерацию каюты'

const settings = () => useSettings.getState()
const maySpeak = ({ room }: CabinStay) => mayUseMicrophone(room, nickOf(room))
/** After a lost server connection the moderation and the voice itself come back one by one, in any order. */
const canSpeak = (stay: CabinStay) => maySpeak(stay) && !roomCallManager.isReconnecting(stay.room)

/** A moderator's mute stays when he lifts it: the user decides himself when he speaks again. */
export function keepModeratorMute({ room, account }: CabinStay): void {
  if (isVoiceMutedByModerator(room, account) && !settings().cabinMicMuted) settings().patch({ cabinMicMuted: true })
}

/** The stay or its page ends: whoever heard nobody isn't heard by surprise at the next one. */
export function keepDeafSilence({ deafened }: CabinStay): void {
  if (deafened) settings().patch({ cabinMicMuted: true })
}

function isMutedByUser({ deafened }: CabinStay): boolean {
  const { cabinMicMuted, cabinPtt } = settings()
  return cabinMicMuted || cabinPtt || deafened
}

export const startsMuted = (stay: CabinStay): boolean => !maySpeak(stay) || isMutedByUser(stay)

/** What can't be on yet comes on as soon as it can. "Off" also ends an opening that still runs. */
function switchMic(stay: CabinStay, wanted: boolean): void {
  const on = wanted && canSpeak(stay)
  stay.micHeld = wanted && !on
  if (!on || !roomCallManager.isMicOn) roomCallManager.setMicOn(on)
}

/** The user has just entered the voice. Whoever holds a key to speak, or only listens, knows that he is silent. */
export function tellIfMuted(stay: CabinStay): void {
  const { cabinMicMuted, cabinPtt } = settings()
  if (cabinMicMuted && !cabinPtt && !stay.listenOnly && maySpeak(stay)) tellMuted(() => setMicOn(true))
}

/** The key to speak is down. A pointer that merely passes over its button lets go of nothing. */
let talking = false

/** The user is in voice: his microphone becomes what he wants by now. */
export const syncMicAfterEntry = (stay: CabinStay): void => switchMic(stay, !stay.listenOnly && !isMutedByUser(stay))

/** Whoever holds a key to speak, or hears nobody, isn't heard either. */
export function keepMicClosed(stay: CabinStay): void {
  if (stay.deafened || settings().cabinPtt) switchMic(stay, false)
}

function restoreMic(stay: CabinStay, wanted: boolean): void {
  if (stay.voice !== 'on') return
  switchMic(stay, wanted && !stay.listenOnly && !settings().cabinMicMuted)
}

const FIRST_PAUSE_MS = 2000
const LONGEST_PAUSE_MS = 60_000

/**
 * The moderation didn't answer. Whoever is in voice waits for his microphone, and hears nobody: it is asked again, ever
 * more seldom.
 */
async function askUntilAnswered(stay: CabinStay): Promise<void> {
  const isWaiting = () => isCabinOpen(stay) && stay.voice === 'on' && cabinModerationState().status === 'unavailable'
  if (stay.asksModeration || !isWaiting()) return
  stay.asksModeration = true
  for (let pause = FIRST_PAUSE_MS; isWaiting(); pause = Math.min(LONGEST_PAUSE_MS, 2 * pause)) {
    await wait(pause)
    if (isWaiting()) await refreshCabinModeration()
  }
  stay.asksModeration = false
}

/**
 * The moderation changed. With the server connection goes the knowledge who may speak: the microphone comes back with
 * it, unless the user or a moderator has silenced it by then.
 */
export function followModerator(stay: CabinStay): void {
  keepModeratorMute(stay)
  const isThere = [roomCallManager.currentRoom, roomCallManager.joiningRoom].includes(stay.room)
  if (isThere && !maySpeak(stay)) switchMic(stay, stay.micHeld || roomCallManager.wantsMic)
  else giveMicBack(stay)
  void askUntilAnswered(stay)
}

/** Ask whenever the moderation or the voice may have come back. */
export function giveMicBack(stay: CabinStay): void {
  if (!stay.micHeld || stay.voice !== 'on' || !canSpeak(stay)) return
  if (talking && settings().cabinPtt && !stay.deafened) switchMic(stay, true)
  else restoreMic(stay, !isMutedByUser(stay))
}

/** Tells the others what the user's tile shows. */
export function syncCabinPresence(stay: CabinStay): void {
  const { voice, deafened, room } = stay
  const mic = voice === 'on' ? roomCallManager.isMicOn : null
  const isNew = setCabinSelfSignals({ mic, deaf: deafened, cam: roomCallManager.isCameraOn() })
  if (!isNew || voice !== 'on' || roomCallManager.joiningRoom || roomCallManager.currentRoom !== room) return
  roomCallManager.resendPresence().catch(() => {}) // the next change tells it
}

/** What the first presence in voice says. */
export function announceEntry(stay: CabinStay): void {
  const { cam } = cabinScreenState().self
  setCabinSelfSignals({ mic: !stay.listenOnly && !startsMuted(stay), deaf: stay.deafened, cam })
}

export function setMicOn(on: boolean): void {
  const stay = cabinStay()
  // Offline nobody knows who may speak: the microphone opens with it.
  if (on && stay && !maySpeak(stay) && !isCutOff(stay)) return updateStay(stay, { notice: MODERATION_NOTICE })
  if (on && stay) {
    setFields(stay, { listenOnly: false, notice: null })
    if (stay.deafened) setDeafened(false)
  }
  settings().patch({ cabinMicMuted: !on })
  if (!stay) return
  // One that is to open during an entry opens at its end.
  if (stay.voice === 'on' || (!on && roomCallManager.joiningRoom === stay.room)) switchMic(stay, on)
  changed()
}

export function setDeafened(deafened: boolean): void {
  const stay = cabinStay()
  if (!stay) return
  stay.deafened = deafened
  refreshCueVolume()
  cabinVoiceMixer.setDeafened(deafened)
  musicPlayer.setMuted(deafened)
  restoreMic(stay, !deafened && !settings().cabinPtt)
  syncCabinPresence(stay)
  changed()
}

/** Whether the user speaks only while he holds a key. */
export function setPtt(on: boolean): void {
  settings().patch({ cabinPtt: on })
  const stay = cabinStay()
  if (!stay) return
  restoreMic(stay, !on && !stay.deafened)
  changed()
}

/** Holding the key says what he wants, also to whoever muted himself before. */
export function pttDown(): void {
  const stay = cabinStay()
  if (stay?.voice !== 'on' || !settings().cabinPtt || stay.deafened) return
  talking = true
  switchMic(stay, true)
  changed()
}

export function pttUp(): void {
  const wasTalking = talking
  talking = false
  const stay = cabinStay()
  if (!wasTalking || stay?.voice !== 'on' || !settings().cabinPtt) return
  switchMic(stay, false)
  if (canSpeak(stay)) playRadioBlip()
  changed()
}
