import { currentCountdown, currentPosition, hostNow, isDj, trackDuration } from '@/domvara/player/hostClock'
import type { SleepTimer } from '@/domvara/state/records'
import { getShuttleState, setShuttleState } from '@/domvara/state/shuttleState'
import { DONE, ONLY_DJ, refused, type ShuttleResult } from '@/domvara/state/shuttleResult'

const SLEEP_FADE_MAX_MS = 30_000
export const SLEEP_PRESETS_MIN = [15, 30, 60] as const
const MINUTE_MS = 60_000

export function sleepAfterTrack(remaining: number, now: number): SleepTimer {
  const left = Math.max(0, remaining)
  return { at: now + left, fadeMs: Math.min(SLEEP_FADE_MAX_MS, Math.floor(left / 2)) }
}

const sleepAfterMinutes = (minutes: number, now: number): SleepTimer => ({
  at: now + Math.max(1, minutes) * MINUTE_MS,
  fadeMs: SLEEP_FADE_MAX_MS,
})

/** In minutes, at the end of the track, or no longer with null. */
export function setSleepTimer(when: number | 'track' | null): ShuttleResult {
  if (!isDj()) return ONLY_DJ
  const now = hostNow()
  if (when !== 'track') {
    setShuttleState({ sleep: when === null ? null : sleepAfterMinutes(when, now) })
    return DONE
  }
  const duration = trackDuration(getShuttleState().playback.trackId)
  if (duration === 0) return refused('Сейчас ничего не играет.')
  setShuttleState({ sleep: sleepAfterTrack(duration - currentPosition() + currentCountdown(), now) })
  return DONE
}

/** When the music stops, by the clock of this device. */
export function sleepEndsAtLocal(): number | null {
  const { sleep } = getShuttleState()
  return sleep && sleep.at - (hostNow() - Date.now())
}
