import { cabinScreenState } from '@/cabinmedia/state/cabinMediaState'
import { addChange, addEvent, changeJournal, type Journal } from '@/cabins/journal/journal'
import type { CabinDiagnosticsSnapshot } from '@/cabins/journal/journalFormat'
import { cabinSession } from '@/cabins/ports'
import { MEMBER_KEYS_NOTICE, RECIPIENT_REVIEW_NOTICE } from '@/cabins/voiceWaits'
import { useSession } from '@/core/session/sessionStore'

/** What the open cabin and the user's own devices are doing. */
interface CabinActivity {
  room: string | null
  /** There is something to write about. */
  active: boolean
  mirror: Pick<CabinDiagnosticsSnapshot, 'voice' | 'micOn' | 'deafened' | 'ptt' | 'screenAudio'>
  isOnline: boolean
  hasFailed: boolean
  /** What holds the voice back. */
  waitsFor: 'approval' | 'identities' | null
}

function waitsFor(notice: string | null): CabinActivity['waitsFor'] {
  if (notice === RECIPIENT_REVIEW_NOTICE) return 'approval'
  return notice === MEMBER_KEYS_NOTICE ? 'identities' : null
}

export function readCabinActivity(): CabinActivity {
  const { room, voice, micOn, deafened, ptt, notice, error } = cabinSession.snapshot()
  const { room: shownRoom, sharing, sharingAudio, stream } = cabinScreenState()
  const waiting = waitsFor(notice)
  return {
    room: room ?? shownRoom,
    active: voice !== 'off' || sharing || stream !== null || (room !== null && waiting !== null),
    mirror: { voice, micOn, deafened, ptt, screenAudio: sharing ? sharingAudio : 'off' },
    isOnline: useSession.getState().conn === 'online',
    hasFailed: error !== null,
    waitsFor: waiting,
  }
}

/** Takes the state of the cabin into its journal, and writes down what changed. */
export function mirrorCabin(journal: Journal, activity: CabinActivity): void {
  const { active, mirror, isOnline, hasFailed, waitsFor: waiting } = activity
  const { voice, micOn, deafened, ptt, screenAudio } = mirror
  changeJournal(journal, { active, ...mirror })
  const onOrOff = (name: string, on: boolean) => addChange(journal, name, String(on), `${name}_${on ? 'ON' : 'OFF'}`)
  addChange(journal, 'voice', voice, `VOICE_${voice.toUpperCase()}`)
  onOrOff('MICROPHONE', micOn)
  onOrOff('DEAFEN', deafened)
  onOrOff('PTT', ptt)
  const soundLevel = screenAudio === 'unavailable' ? 'warn' : 'info'
  addChange(journal, 'screen', screenAudio, `SCREEN_AUDIO_${screenAudio.toUpperCase()}`, soundLevel)
  const link = isOnline ? 'ONLINE' : 'OFFLINE'
  addChange(journal, 'xmpp', link, `XMPP_${link}`, isOnline ? 'info' : 'warn')
  if (hasFailed) addChange(journal, 'attempt', 'failed', 'ATTEMPT_FAILED', 'error')
  else journal.flags.delete('attempt')
  const held = { approval: 'RECIPIENT_REVIEW_PENDING', identities: 'RECIPIENT_IDENTITY_PENDING' }
  if (waiting) addChange(journal, 'review', waiting, held[waiting], 'warn')
  else journal.flags.delete('review')
  if (!active) addEvent(journal, 'SESSION_ENDED')
}
