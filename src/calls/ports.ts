import { joinList } from '@/core/joinList'
import { port } from '@/core/ports'
import type { CallMedia } from '@/calls/lifecycle/callSession'

/* What the calls engine asks of the folders above it. */

/** What comes along with the engine: a call may ring at once. */
export const besideCallEngine = joinList<() => Promise<unknown>>()

const settled = () => port((): Promise<void> => Promise.resolve())

/** A personal call begins: the voice of the cabin or group that the user is in ends first. */
export const leaveRoomVoice = settled()

/** Asks the push gateway to wake the peer's phone. */
export const wakePeerForCall = port((_peer: string, _callId: string, _media: readonly CallMedia[]): Promise<void> =>
  Promise.resolve(),
)

export interface IncomingCallNotice {
  sid: string
  from: string
  fromName: string
  video: boolean
}

/** What the user answered on the phone's own call screen; each text may be empty. */
export interface NativeCallIntent {
  action: string
  sid: string
  from: string
  video: boolean
}

/** The phone's own screen for an incoming call. */
export const nativeCallScreen = {
  /** `stillRings` is asked last: the call may be answered, or over, before the phone is ready to show it. */
  show: port((_call: IncomingCallNotice, _stillRings: () => boolean): Promise<void> => Promise.resolve()),
  hide: settled(),
  /** Takes the answer away: whoever asks next finds none. */
  takeIntent: port((): Promise<NativeCallIntent | null> => Promise.resolve(null)),
}

/** The shared music's sound may start: the user has just pressed something. */
export const unlockMusicContext = port((): void => {})
