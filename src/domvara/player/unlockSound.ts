import { syncAudioElement } from '@/domvara/player/runPlayer'
import { held } from '@/domvara/state/heldBeside'
import { getShuttleState, setShuttleState } from '@/domvara/state/shuttleState'
import { warmAudio } from '@/domvara/voice/tones'

/** In a press: browsers give no sound before one. */
export function unlockSound(): void {
  if (!held.audio) {
    held.audio = new Audio()
    held.audio.preload = 'auto'
  }
  held.audio.muted = getShuttleState().deafened
  warmAudio()
  setShuttleState({ soundUnlocked: true, notice: null })
  syncAudioElement()
}
