import type { CallSession } from '@/calls/lifecycle/callSession'
import { observableStore } from '@/core/observableStore'

/** How long a call that ended in full view still shows its farewell. */
export const CALL_LINGER_MS = 1600

/** What the screens know of the one-to-one call. `followCall` fills it; the first load brings only this. */
export interface CallView {
  /** As the last event told it; stays after the call has ended. */
  call: CallSession | null
  /** Shrunk to its bar. */
  minimized: boolean
  /** An ended call still shows its farewell. */
  lingering: boolean
  /** Both could talk at some time. */
  everActive: boolean
  micOn: boolean
  /** Switching it off closed that of cabins and groups too, and the next press takes that back. */
  silencesRooms: boolean
  camOn: boolean
  sharing: boolean
  /** Each event brings a new record, also for the same stream. */
  local: { stream: MediaStream } | null
  remote: { stream: MediaStream } | null
  /** The peer's picture moves. */
  remotePicture: boolean
  facing: 'user' | 'environment'
  /** The own camera is shown as in a mirror. */
  mirror: boolean
  /** Both read the same six digits: nobody sits between them. */
  code: string | null
  fanOpen: boolean
  reportOpen: boolean
  inviteOpen: boolean
  pickerOpen: boolean
  fullscreen: boolean
}

/** How each call begins: nothing of the last one stays open. */
export const newCallView = (): CallView => ({
  call: null,
  minimized: false,
  lingering: false,
  everActive: false,
  micOn: true,
  silencesRooms: false,
  camOn: false,
  sharing: false,
  local: null,
  remote: null,
  remotePicture: false,
  facing: 'user',
  mirror: true,
  code: null,
  fanOpen: false,
  reportOpen: false,
  inviteOpen: false,
  pickerOpen: false,
  fullscreen: false,
})

export const useCallView = observableStore<CallView>(newCallView)

export const patchCallView = (patch: Partial<CallView>): void => useCallView.setState(patch)

/** It waits for an answer here. */
export const ringsHere = ({ call }: CallView): boolean => call?.direction === 'incoming' && call.state === 'ringing'

/** What of the call is on the screen. One that rings, failed or says farewell never shows as a bar. */
export function callForm(view: CallView): 'none' | 'card' | 'bar' {
  const state = view.call?.state
  if (!state || (state === 'ended' && !view.lingering)) return 'none'
  return view.minimized && !ringsHere(view) && state !== 'ended' && state !== 'failed' ? 'bar' : 'card'
}
