/*
 * Ends the user's screen share and camera, and keeps whose screens he watches and how loud. The
 * streams live in `held`, while the record only has flags for the screens, so a stop has to change
 * both.
 */
import { announcePresence } from '@/domvara/ports'
import { refreshParticipants } from '@/domvara/people/participants'
import { held } from '@/domvara/state/heldBeside'
import { getShuttleState, setShuttleState } from '@/domvara/state/shuttleState'

export const screenShareStream = (): MediaStream | null => held.screen?.stream ?? null
export const cameraStream = (): MediaStream | null => held.camera?.stream ?? null

export function stopShuttleScreen(): void {
  // The capture and the flag are cleared before the others are told, so that whatever reads them
  // then finds the share ended.
  held.screen?.stop()
  held.screen = null
  setShuttleState({ screenOn: false })
  announcePresence()
  refreshParticipants()
}

export function stopCamera(): void {
  held.camera?.stop()
  held.camera = null
  if (getShuttleState().cameraOn) setShuttleState({ cameraOn: false })
}

/** Whose screen the user watches. */
export function setWatching(peerId: string, on: boolean): void {
  // Taken out first and then put at the end, so a peer is in the list at most once.
  const others = getShuttleState().watching.filter((id) => id !== peerId)
  setShuttleState({ watching: on ? [...others, peerId] : others })
}

export function setWatchVolume(peerId: string, percent: number): void {
  if (!Number.isFinite(percent)) return
  // 250 becomes 200, and -5 becomes 0; NaN and infinity were turned away above.
  const volume = Math.min(200, Math.max(0, Math.round(percent)))
  setShuttleState({ screenVolume: new Map(getShuttleState().screenVolume).set(peerId, volume) })
}
