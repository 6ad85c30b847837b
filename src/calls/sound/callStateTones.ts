import type { CallSession } from '@/calls/lifecycle/callSession'

/** Turns the states of a call into tones: dialing, ringback, connected, ended. */
export class CallStateTones {
  /** `mediaConnected`: the peer can be heard. */
  update(_session: CallSession, _mediaConnected: boolean): void {}
  /** No closing tone will play for this call. */
  silence(): void {}
  reset(): void {}
}
