/*
 * Starts, stops and redirects the sound of calls. On Android the work goes to the phone's route
 * functions; elsewhere the code refreshes the headsets, changes the shared `sound` state and has
 * the output reapplied. That order matters: the route is chosen from `sound.available`, and the
 * output is worked out from the route and the user's choice. Listeners are told after the state
 * has changed, so they read the new route.
 */
import { canChooseOutput, reapplyOutput, storeOutput } from '@/calls/sound/callOutput'
import { refreshHeadsets } from '@/calls/sound/outputDevices'
import {
  cyclePhoneRoute,
  refreshPhoneRoute,
  resetPhoneRoute,
  setPhoneRoute,
  startPhoneSound,
  stopPhoneSound,
  syncPhoneMode,
} from '@/calls/sound/phoneRoute'
import { type CallRoute, newHeadset, nextRouteOnTap, type RouteWord, toCallRoute } from '@/calls/sound/routeChoice'
import {
  type CallAudioUser,
  type CallRouteState,
  getCallRouteState,
  routeItself,
  sound,
  tellSoundChange,
} from '@/calls/sound/routeState'
import { log } from '@/core/log/logger'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { detectPlatform } from '@/core/platform/detect'

export * from '@/calls/sound/callOutput'
export { getCallOutputDevices } from '@/calls/sound/outputDevices'
export * from '@/calls/sound/routeChoice'
export * from '@/calls/sound/routeLabels'
export {
  addRouteListener,
  type CallAudioUser,
  type CallRouteState,
  getCallRouteState,
  getHeadsetKind,
  onCallAudioChange,
} from '@/calls/sound/routeState'

/* Where the sound of calls and cabins is heard. */

const isPhone = () => detectPlatform() === 'android'

export const getCallRoute = (): CallRoute => sound.route
export const isCallAudioSupported = (): boolean => isPhone() || canChooseOutput()

function tellShell(on: boolean): void {
  // The async wrapper turns even an immediate throw of the bridge into a rejection, so one `catch`
  // covers both.
  void (async () => platformBridge()?.setCallMediaActive?.(on))().catch(() => {}) // it only saves power by that
}

/** Leads the device's sound to where people expect a call. */
export async function startCallAudio(
  _video: boolean,
  user: CallAudioUser = 'call',
  { microphone = true }: { microphone?: boolean } = {},
): Promise<void> {
  // Read before the user is added: the shell hears of the first user to come and the last to
  // leave, not of those between.
  const isFirst = !sound.users.size
  sound.users.set(user, microphone)
  if (isFirst) tellShell(true)
  if (isPhone()) return startPhoneSound()
  if (sound.active) return
  await refreshHeadsets()
  // During the refresh the last user may have stopped, or another start may have finished. Going
  // on would leave the sound active for nobody, or wipe a route chosen since.
  if (!sound.users.size || sound.active) return
  sound.userChoice = sound.recentHeadset = null
  routeItself()
  sound.active = true
  void reapplyOutput()
  log.info('call', 'web/desktop call audio', { route: sound.route, bluetooth: sound.headsetOutputs.bt !== null })
  tellSoundChange()
}

export async function stopCallAudio(user: CallAudioUser = 'call'): Promise<void> {
  const wasThere = sound.users.delete(user)
  // Somebody else still needs the sound, so the route and the user's choice stay as they are.
  if (sound.users.size) {
    log.info('call', 'call audio kept for', [...sound.users.keys()])
    return isPhone() ? syncPhoneMode() : undefined
  }
  if (wasThere) tellShell(false)
  if (isPhone()) return stopPhoneSound()
  sound.userChoice = sound.recentHeadset = null
  sound.active = false
  sound.route = 'speaker'
  tellSoundChange()
}

/** The route button: the loudspeaker, or back to where the sound goes by itself. */
export async function cycleCallRoute(): Promise<CallRoute> {
  if (isPhone()) await cyclePhoneRoute()
  else {
    await refreshHeadsets()
    const next = nextRouteOnTap(sound.route, sound.available, sound.recentHeadset)
    sound.route = toCallRoute(next.route)
    sound.userChoice = next.user
    void reapplyOutput()
    log.info('call', 'web route', { route: sound.route, bluetooth: sound.headsetOutputs.bt })
    tellSoundChange()
  }
  return sound.route
}

export async function setCallRoute(word: RouteWord): Promise<CallRoute> {
  if (isPhone()) await setPhoneRoute(word)
  else {
    await refreshHeadsets()
    // A route that isn't available now clears the choice instead of failing, and the sound goes
    // where it would by itself.
    sound.userChoice = sound.available.includes(word) ? word : null
    routeItself()
    void reapplyOutput()
    tellSoundChange()
  }
  return sound.route
}

/** Back to where the sound goes by itself. The device of the settings is forgotten with it. */
export async function resetCallRoute(): Promise<CallRoute> {
  if (isPhone()) await resetPhoneRoute()
  else {
    await refreshHeadsets()
    sound.userChoice = null
    // The settings listener ignores this write, so the output has to be reapplied explicitly
    // below.
    storeOutput('default', false)
    routeItself()
    await reapplyOutput()
    tellSoundChange()
  }
  return sound.route
}

export async function refreshCallRoute(): Promise<CallRouteState> {
  await (isPhone() ? refreshPhoneRoute() : refreshHeadsets())
  return getCallRouteState()
}

async function onDeviceChange(): Promise<void> {
  if (isPhone()) return
  // Kept from before the refresh, so that `newHeadset` can compare the two lists.
  const before = sound.available
  await refreshHeadsets()
  sound.recentHeadset = newHeadset(before, sound.available) ?? sound.recentHeadset
  // A choice whose device was unplugged would otherwise go on outranking the settings.
  if (sound.userChoice && !sound.available.includes(sound.userChoice)) sound.userChoice = null
  if (sound.active) routeItself()
  // Forgets what was applied, as a device that went and came back may have the same id while the
  // sink no longer plays on it.
  await reapplyOutput({ forget: true })
  tellSoundChange()
}

// `navigator` is missing outside browsers, and `mediaDevices` is undefined on insecure pages
// although its type says otherwise.
if (typeof navigator !== 'undefined')
  (navigator.mediaDevices as MediaDevices | undefined)?.addEventListener?.('devicechange', () => void onDeviceChange())
