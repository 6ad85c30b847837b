import { announceLobby, sendQuizPress } from '@/domvara/ports'
import { hostNow, isDj } from '@/domvara/player/hostClock'
import { startTrackPlayback } from '@/domvara/player/playbackRecord'
import { isQuizPressInTime, QUIZ_ROUND_MS, quizStartOffset } from '@/domvara/player/quizRules'
import { commitPlayback } from '@/domvara/player/runPlayer'
import { held } from '@/domvara/state/heldBeside'
import { newShuttleId } from '@/domvara/state/shuttleId'
import { getShuttleState, setShuttleState } from '@/domvara/state/shuttleState'
import { DONE, ONLY_DJ, refused, type ShuttleResult } from '@/domvara/state/shuttleResult'

/** Plays five seconds of a track to everybody, without its name. */
export function startQuiz(): ShuttleResult {
  if (!isDj()) return ONLY_DJ
  const { queue, playback } = getShuttleState()
  const candidates = queue.filter(({ id, durationMs }) => durationMs > 0 && held.localTracks.has(id))
  const track = candidates[Math.floor(Math.random() * candidates.length)]
  if (!track) return refused('Для игры нужен хотя бы один аудиофайл в очереди.')
  const next = {
    ...startTrackPlayback(playback, track.id, hostNow()),
    positionMs: quizStartOffset(track.durationMs, Math.random()),
  }
  const round = { id: newShuttleId(), trackId: track.id, startsAt: next.t0, endsAt: next.t0 + QUIZ_ROUND_MS }
  held.quizPresses = []
  setShuttleState({ quiz: { round, pressed: false, result: null } })
  announceLobby()
  commitPlayback(next)
  return DONE
}

export function pressQuiz(): ShuttleResult {
  const { quiz, selfId, displayName } = getShuttleState()
  if (!quiz || quiz.result || quiz.pressed) return refused('Раунд уже закончился.')
  const now = hostNow()
  const { round } = quiz
  if (now < round.startsAt) return refused('Ещё не началось.')
  if (!isQuizPressInTime(round, now)) return refused('Поздно: раунд закончился.')
  setShuttleState({ quiz: { ...quiz, pressed: true } })
  if (!isDj()) sendQuizPress(round.id)
  else if (!held.quizPresses.some(({ peerId }) => peerId === selfId))
    held.quizPresses.push({ peerId: selfId, name: displayName, at: now })
  return DONE
}

export function closeQuiz(): void {
  setShuttleState({ quiz: null })
  announceLobby()
}
