import { announceLobby, sendQuizResult } from '@/domvara/ports'
import { refreshParticipants } from '@/domvara/people/participants'
import { driftCorrection } from '@/domvara/player/driftCorrection'
import { hostNow, isDj, onDjChange, trackDuration } from '@/domvara/player/hostClock'
import {
  pausePlayback,
  playbackCountdown,
  playbackEnded,
  playbackPosition,
  startTrackPlayback,
  stopPlayback,
} from '@/domvara/player/playbackRecord'
import { QUIZ_GRACE_MS, quizWinner } from '@/domvara/player/quizRules'
import { held, type LocalTrack } from '@/domvara/state/heldBeside'
import type { ShuttlePlayback } from '@/domvara/state/records'
import { getShuttleState, setShuttleState } from '@/domvara/state/shuttleState'

/*
 * What calls each other in a circle: a new record syncs the sound, the sync ends what is due, and that makes a new
 * record.
 */

/** The sound may be off by this much while it waits. */
const WAITING_TOLERANCE_MS = 50
/** Sound that ended is never further ahead of the record than that. */
const WENT_BACK_MS = 1000

export function applyPlayback(playback: ShuttlePlayback): void {
  const before = getShuttleState().playback
  const wasDj = isDj()
  if (playback.trackId !== before.trackId || playback.t0 !== before.t0) held.startCorrected = false
  setShuttleState({ playback })
  if (wasDj && !isDj()) setShuttleState({ sleep: null }) // only the DJ ends it, and it would keep this sound down
  onDjChange()
  refreshParticipants()
  syncAudioElement()
}

/** The DJ's way to change what everybody hears. */
export const commitPlayback = (playback: ShuttlePlayback): void => applyPlayback(playback)

function playNextTrack(): void {
  const { playback, queue, quiz } = getShuttleState()
  if (quiz && !quiz.result) return // the excerpt may end its track before the game is decided
  const place = queue.findIndex(({ id }) => id === playback.trackId)
  const next = place < 0 ? undefined : queue[place + 1]
  commitPlayback(next ? startTrackPlayback(playback, next.id, hostNow()) : stopPlayback(playback))
}

/** Ends what is due, in the DJ's window. Cleared first, then committed: the commit comes back here. */
function djHousekeeping(): void {
  if (!isDj()) return
  const now = hostNow()
  const { sleep } = getShuttleState()
  if (sleep && now >= sleep.at) {
    setShuttleState({ sleep: null, notice: 'Таймер сна: музыка остановлена у всех.' })
    pauseAt(now)
  }
  const { quiz } = getShuttleState() // after the pause, which comes back here and may have ended it
  if (!quiz || quiz.result || now < quiz.round.endsAt + QUIZ_GRACE_MS) return
  const { round } = quiz
  const winner = quizWinner(held.quizPresses, round)
  const entry = getShuttleState().queue.find(({ id }) => id === round.trackId)
  const title = held.localTracks.get(round.trackId)?.meta.name ?? entry?.name ?? 'трек'
  setShuttleState({ quiz: { ...quiz, result: { winner: winner?.name ?? null, title } } })
  announceLobby()
  sendQuizResult(round.id, winner?.name ?? null)
  if (getShuttleState().playback.trackId === round.trackId) pauseAt(now)
}

function pauseAt(now: number): void {
  const { playback } = getShuttleState()
  if (!playback.paused) commitPlayback(pausePlayback(playback, trackDuration(playback.trackId), now))
}

/** Falls towards the end of the sleep timer, and is 1 without one. */
function sleepVolume(): number {
  const { sleep } = getShuttleState()
  if (!sleep || sleep.fadeMs <= 0) return 1
  return Math.min(1, Math.max(0, (sleep.at - hostNow()) / sleep.fadeMs))
}

const quiet = (audio: HTMLAudioElement) => {
  if (!audio.paused) audio.pause()
}

/** Brings the sound of this window in line with the shared player. To be called a few times a second. */
export function syncAudioElement(): void {
  if (getShuttleState().channelId === null) return
  djHousekeeping()
  const { playback } = getShuttleState()
  // A DJ who hears nothing, or lacks the file, must still get to the next track.
  if (isDj() && playbackEnded(playback, trackDuration(playback.trackId), hostNow())) return playNextTrack()
  const { audio } = held
  if (!audio) return
  const file = playback.trackId === null ? undefined : held.localTracks.get(playback.trackId)
  if (file) followPlayback(audio, file)
  else quiet(audio)
}

function followPlayback(audio: HTMLAudioElement, { url, meta }: LocalTrack): void {
  if (audio.src !== url) {
    audio.src = url
    held.startCorrected = false
  }
  const { playback } = getShuttleState()
  const now = hostNow()
  const expected = playbackPosition(playback, meta.durationMs, now)
  if (playback.paused || playbackCountdown(playback, now) > 0) {
    quiet(audio)
    if (Math.abs(audio.currentTime * 1000 - expected) > WAITING_TOLERANCE_MS) audio.currentTime = expected / 1000
    return
  }
  // The stated length may be longer than the sound: an element that ended must not begin anew, unless the record went back.
  const isAtEnd = audio.ended && expected > audio.currentTime * 1000 - WENT_BACK_MS
  if (isAtEnd || playbackEnded(playback, meta.durationMs, now)) {
    quiet(audio)
    if (isDj()) playNextTrack()
    return
  }
  audio.volume = sleepVolume() // not before a pause: the last moment would be loud again
  if (audio.paused) return startAudio(audio, meta.durationMs, expected)
  const correction = driftCorrection(expected, audio.currentTime * 1000)
  audio.playbackRate = correction.kind === 'nudge' ? correction.rate : 1
  if (correction.kind === 'seek') audio.currentTime = correction.position / 1000
}

function startAudio(audio: HTMLAudioElement, duration: number, expected: number): void {
  audio.currentTime = expected / 1000
  audio.play().then(
    () => {
      if (held.startCorrected) return
      held.startCorrected = true // starting took time
      audio.currentTime = playbackPosition(getShuttleState().playback, duration, hostNow()) / 1000
    },
    (error: unknown) => {
      // A pause or another track that comes first refuses the start too.
      if (!(error instanceof DOMException) || error.name !== 'NotAllowedError') return
      setShuttleState({
        soundUnlocked: false,
        notice: 'Браузер не дал включить звук. Нажмите «Включить звук».',
      })
    },
  )
}
