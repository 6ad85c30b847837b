import { announceQueue } from '@/domvara/ports'
import { hostNow, isDj, trackDuration } from '@/domvara/player/hostClock'
import { storeLocalTrack } from '@/domvara/player/localTracks'
import {
  pausePlayback,
  resumePlayback,
  seekPlayback,
  startTrackPlayback,
  stopPlayback,
} from '@/domvara/player/playbackRecord'
import { probeAudioDuration } from '@/domvara/player/probeDuration'
import { commitPlayback } from '@/domvara/player/runPlayer'
import type { ShuttlePlayback, ShuttleTrack } from '@/domvara/state/records'
import { newShuttleId } from '@/domvara/state/shuttleId'
import { getShuttleState, setShuttleState } from '@/domvara/state/shuttleState'
import { DONE, ONLY_DJ, refused, type ShuttleResult } from '@/domvara/state/shuttleResult'

const MAX_AUDIO_FILE_BYTES = 40 * 1024 * 1024
const NAME_LENGTH = 200

async function durationOf(file: File): Promise<number> {
  const url = URL.createObjectURL(file)
  try {
    return await probeAudioDuration(url)
  } finally {
    URL.revokeObjectURL(url)
  }
}

export async function addAudioFile(file: File): Promise<ShuttleResult> {
  if (!isDj()) return ONLY_DJ
  if (file.type.startsWith('video/')) return refused('Выберите аудиофайл.')
  if (file.size > MAX_AUDIO_FILE_BYTES) return refused('Файл больше 40 МБ – его не передать между окнами.')
  const durationMs = await durationOf(file)
  if (!isDj()) return ONLY_DJ // the sign or the channel may have gone meanwhile
  if (durationMs < 0) return refused('Этот файл не воспроизводится как аудио.')
  const track: ShuttleTrack = {
    id: newShuttleId(),
    name: file.name.slice(0, NAME_LENGTH),
    durationMs,
    size: file.size,
    addedBy: getShuttleState().selfId,
    kind: 'audio',
  }
  storeLocalTrack(track, file)
  setShuttleState({ queue: [...getShuttleState().queue, track] })
  announceQueue()
  const { playback } = getShuttleState()
  if (playback.trackId === null) commitPlayback(startTrackPlayback(playback, track.id, hostNow()))
  return DONE
}

/** A change of the player that only the DJ may make. */
function steer(change: (playback: ShuttlePlayback, duration: number) => ShuttlePlayback): ShuttleResult {
  if (!isDj()) return ONLY_DJ
  const { playback } = getShuttleState()
  commitPlayback(change(playback, trackDuration(playback.trackId)))
  return DONE
}

/** The file stays here. */
export function removeTrack(id: string): ShuttleResult {
  if (!isDj()) return ONLY_DJ
  if (getShuttleState().playback.trackId === id) steer(stopPlayback)
  setShuttleState({ queue: getShuttleState().queue.filter((track) => track.id !== id) })
  announceQueue()
  return DONE
}

export const playTrack = (id: string): ShuttleResult => steer((playback) => startTrackPlayback(playback, id, hostNow()))

export const togglePause = (): ShuttleResult =>
  steer((playback, duration) =>
    playback.paused ? resumePlayback(playback, hostNow()) : pausePlayback(playback, duration, hostNow()),
  )

export const seekTo = (ms: number): ShuttleResult =>
  steer((playback, duration) => seekPlayback(playback, ms, duration, hostNow()))

export const stopTrack = (): ShuttleResult => steer(stopPlayback)
