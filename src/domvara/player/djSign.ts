import { announceQueue } from '@/domvara/ports'
import { hostNow, isDj, trackDuration } from '@/domvara/player/hostClock'
import { closeQuiz } from '@/domvara/player/quiz'
import { releaseDjPlayback, setPlaybackDj } from '@/domvara/player/playbackRecord'
import { commitPlayback } from '@/domvara/player/runPlayer'
import { getShuttleState } from '@/domvara/state/shuttleState'
import { DONE, NOT_ACTIVE, ONLY_DJ, refused, type ShuttleResult } from '@/domvara/state/shuttleResult'

export function takeDjSign(): ShuttleResult {
  const { channelId, playback, djLost, selfId } = getShuttleState()
  if (!channelId) return NOT_ACTIVE
  if (playback.djId !== null && !isDj() && !djLost) return refused('У каюты уже есть тремзор.')
  commitPlayback(setPlaybackDj(playback, selfId))
  announceQueue()
  return DONE
}

/** The music pauses where it is, and anybody may go on. */
export function releaseDjSign(): ShuttleResult {
  if (!isDj()) return ONLY_DJ
  const { playback, quiz } = getShuttleState()
  if (quiz && !quiz.result) closeQuiz() // nobody would decide it
  commitPlayback(releaseDjPlayback(playback, trackDuration(playback.trackId), hostNow()))
  return DONE
}

export function handDjSign(peerId: string): ShuttleResult {
  if (!isDj()) return ONLY_DJ
  const { participants, playback } = getShuttleState()
  if (!participants.some((person) => person.peerId === peerId && !person.self))
    return refused('Этого участника уже нет в каюте.')
  commitPlayback(setPlaybackDj(playback, peerId))
  return DONE
}
