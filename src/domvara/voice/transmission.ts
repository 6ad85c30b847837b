/*
 * Controls whether the user is heard. A press notes the wish to talk, opens the microphone if
 * needed and then switches its tracks on; a release only switches them off, and the device stays
 * open. Since opening takes time, the wish in `held` and the channel are read again once it is
 * done. Changes of what is heard are announced to the others.
 */
import { announcePresence, openMicrophone } from '@/domvara/ports'
import { refreshParticipants } from '@/domvara/people/participants'
import { held } from '@/domvara/state/heldBeside'
import { getShuttleState, setShuttleState } from '@/domvara/state/shuttleState'
import { DONE, NOT_ACTIVE, refused, type ShuttleResult } from '@/domvara/state/shuttleResult'
import { playShuttleTone } from '@/domvara/voice/tones'

function tellAll(): void {
  announcePresence()
  refreshParticipants()
}

/** Switches what the others hear of the user. */
function setOnAir(on: boolean): void {
  // Being deafened wins over any wish to talk, also when it came while the device was still
  // opening.
  const isOn = on && !getShuttleState().deafened
  for (const track of held.microphone?.stream.getAudioTracks() ?? []) track.enabled = isOn
  held.onAir = isOn && held.microphone !== null
  setShuttleState({ mic: held.microphone ? (isOn ? 'talking' : 'idle') : 'off' })
  tellAll()
}

function ensureMicrophone(): Promise<ShuttleResult> {
  if (held.microphone) return Promise.resolve(DONE)
  // Presses during the opening share one promise. It is cleared after a failure too, so the next
  // press tries anew.
  held.microphoneOpening ??= openMicrophone().finally(() => {
    held.microphoneOpening = null
  })
  return held.microphoneOpening
}

/** Opens the device, which takes up to seconds: whoever let go or left meanwhile isn't heard. */
async function openAndTalk(): Promise<ShuttleResult> {
  // Kept to compare after the wait: whoever has left or changed the channel by then gets the
  // device closed again.
  const { channelId } = getShuttleState()
  const opened = await ensureMicrophone()
  if (getShuttleState().channelId !== channelId) {
    stopMicrophone()
    return DONE // nothing went wrong for whoever left
  }
  // The wish is read only now. Pressed at 0 s, released at 1 s, opened at 2 s: the microphone ends
  // up idle.
  if (opened.ok) setOnAir(held.wantsToTalk)
  return opened
}

export function startTalking(): Promise<ShuttleResult> {
  const { channelId, deafened } = getShuttleState()
  if (!channelId) return Promise.resolve(NOT_ACTIVE)
  if (deafened) return Promise.resolve(refused('Звук выключен: включите наушники, чтобы говорить.'))
  held.wantsToTalk = true
  return openAndTalk()
}

/** The button is released; an open microphone stays. */
export function stopTalking(): void {
  const { openMic, voice } = getShuttleState()
  if (openMic) return
  held.wantsToTalk = false
  // If the device is still opening, clearing the wish above is enough; there is nothing to switch
  // off and no tone to play.
  if (!held.microphone || !held.onAir) return
  setOnAir(false)
  if (voice.joinSounds) playShuttleTone('ptt', 0.06)
}

export function setDeafened(deafened: boolean): void {
  // Must come first, for `setOnAir` reads this flag from the record.
  setShuttleState({ deafened })
  if (held.audio) held.audio.muted = deafened
  // Hearing again resumes the talk only with an open microphone; whoever talks by button has to
  // press again.
  if (held.microphone) setOnAir(!deafened && getShuttleState().openMic)
  else tellAll()
}

/** For another device of the same talk. */
function closeMicrophone(): void {
  held.microphone?.stop()
  held.microphone = null
  void held.levelMeter?.close().catch(() => {})
  held.levelMeter = null
  held.onAir = false
  setShuttleState({ mic: 'off', micLevel: 0 })
  tellAll()
}

export function stopMicrophone(): void {
  // Without this an opening still under way could put the user on air after the stop.
  held.wantsToTalk = false
  closeMicrophone()
}

/** Opens the microphone with the new settings. */
export function restartMicrophone(): Promise<ShuttleResult> {
  // Read before closing, which clears `onAir`. Whoever was talking goes on talking with the new
  // device, the others stay silent.
  held.wantsToTalk = held.onAir
  closeMicrophone()
  return openAndTalk()
}
