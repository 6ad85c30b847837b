import { exchangeTimes } from '@/domvara/ports'
import { playbackCountdown, playbackPosition } from '@/domvara/player/playbackRecord'
import { held } from '@/domvara/state/heldBeside'
import { getShuttleState, setShuttleState } from '@/domvara/state/shuttleState'

const FAST_EXCHANGES = 8
const FAST_MS = 400
const USUAL_MS = 5000

export function isDj(): boolean {
  const { playback, selfId } = getShuttleState()
  return playback.djId !== null && playback.djId === selfId
}

/** The DJ's time, by which everybody plays. */
export const hostNow = (): number => Date.now() + (isDj() ? 0 : (getShuttleState().clock?.offset ?? 0))
export const currentHostTime = hostNow

export const trackDuration = (trackId: string | null): number =>
  getShuttleState().queue.find(({ id }) => id === trackId)?.durationMs ?? 0

export function currentPosition(): number {
  const { playback } = getShuttleState()
  return playbackPosition(playback, trackDuration(playback.trackId), hostNow())
}

export const currentCountdown = (): number => playbackCountdown(getShuttleState().playback, hostNow())

/** Compares the clocks, often at first. */
export function scheduleClockSync(): void {
  clearTimeout(held.clockTimer)
  held.clockTimer = undefined
  const { channelId, playback } = getShuttleState()
  if (channelId === null || playback.djId === null || isDj()) return
  held.clockTimer = setTimeout(
    () => {
      held.fastClockExchanges = Math.max(0, held.fastClockExchanges - 1)
      exchangeTimes()
      scheduleClockSync()
    },
    held.fastClockExchanges > 0 ? FAST_MS : USUAL_MS,
  )
}

/** An estimate belongs to one DJ's clock. */
export function onDjChange(): void {
  const { djId } = getShuttleState().playback
  if (djId === held.lastDj) return
  held.lastDj = djId
  held.fastClockExchanges = FAST_EXCHANGES
  setShuttleState({ clock: null })
  scheduleClockSync()
}
