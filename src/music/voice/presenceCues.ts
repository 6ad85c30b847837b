import { VoiceRosterCue } from '@/cabinmedia/presence/rosterCue'
import { CallTonePlayer, cabinPresenceVolume } from '@/calls/sound/tonePlayer'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { cabinStay } from '@/music/session/cabinSession'

/* Short tones that tell who came into the cabin's voice and who left it. */

/** The page sleeps in the browser's cache of visited pages. */
let asleep = false

function volume(): number {
  const stay = cabinStay()
  const isHeard = stay?.voice === 'on' && stay.rosterReady && !stay.deafened && !asleep
  return isHeard ? cabinPresenceVolume() : 0
}

const tones = { joined: new CallTonePlayer({ volume }), left: new CallTonePlayer({ volume }) }
const roster = new VoiceRosterCue((kind) => tones[kind].play(kind))

/** The volume may have changed. */
export function refreshCueVolume(): void {
  tones.joined.refresh()
  tones.left.refresh()
}

export function stopCues(): void {
  roster.reset()
  tones.joined.stop()
  tones.left.stop()
}

/** Looks who is in voice now. */
export function feedCues(): void {
  const stay = cabinStay()
  if (!stay) return
  const { mucNick = '', callNicks = [], callPreparingNicks = [] } = contactOf(stay.room) ?? {}
  roster.update({
    room: stay.room,
    self: mucNick,
    voiceOn: stay.voice === 'on' && stay.wantsVoice,
    rosterReady: !asleep && stay.rosterReady && useSession.getState().conn === 'online',
    inVoice: callNicks,
    preparing: callPreparingNicks,
  })
}

/** From now on the room's list of people may be old. */
export function distrustRoster(): void {
  const stay = cabinStay()
  if (stay) stay.rosterReady = false
  stopCues()
}

export const setPageAsleep = (is: boolean): void => void (asleep = is)
