import {
  type CallRoute,
  chooseCallRoute,
  type Headset,
  isHeadset,
  type RouteWord,
  toCallRoute,
} from '@/calls/sound/routeChoice'
import { signal } from '@/core/signal'

/** Whose sound it is: the one-to-one call's, or the voice of a cabin or group. */
export type CallAudioUser = 'call' | 'room'

export interface CallRouteState {
  route: CallRoute
  available: RouteWord[]
  headset: Headset | null
  /** What the user chose himself. */
  user: RouteWord | null
}

/** How the sound is led now. */
export const sound = {
  active: false,
  /** Each with whether it wants the microphone. */
  users: new Map<CallAudioUser, boolean>(),
  route: 'ear' as CallRoute,
  available: [] as readonly RouteWord[],
  userChoice: null as RouteWord | null,
  recentHeadset: null as Headset | null,
  /** The devices of the headsets, outside a phone. */
  headsetOutputs: { bt: null as string | null, wired: null as string | null },
  /** The device to play aloud on, where the system's own output doesn't. */
  loudspeaker: null as string | null,
}

export function getHeadsetKind(): Headset | null {
  if (isHeadset(sound.route)) return sound.route
  const next = chooseCallRoute(sound.available, null, sound.recentHeadset)
  return isHeadset(next) ? next : null
}

export const getCallRouteState = (): CallRouteState => ({
  route: sound.route,
  available: [...sound.available],
  headset: getHeadsetKind(),
  user: sound.userChoice,
})

const changeListeners = signal()
const routeListeners = signal<[state: CallRouteState]>()

/** After every change of the route or of the output device. */
export const onCallAudioChange = changeListeners.subscribe

export const addRouteListener = routeListeners.subscribe

export function tellSoundChange(): void {
  changeListeners.tell()
  routeListeners.tell(getCallRouteState())
}

/** Outside a phone: a cabin plays aloud, a call where it is private. */
export function routeItself(): void {
  const fallback = sound.users.has('call') ? 'earpiece' : 'speaker'
  sound.route = toCallRoute(chooseCallRoute(sound.available, sound.userChoice, sound.recentHeadset, fallback))
}

/** The user chose otherwise since. */
export function dropRouteChoice(): void {
  if (!sound.userChoice) return
  sound.userChoice = null
  routeItself()
  tellSoundChange()
}
