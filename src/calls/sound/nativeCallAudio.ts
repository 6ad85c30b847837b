import { isRouteWord, type RouteWord } from '@/calls/sound/routeChoice'
import { recordOf } from '@/core/json'
import { log } from '@/core/log/logger'
import { isNativeAndroid, nativePlugin } from '@/core/platform/nativeRuntime'

/** How the phone leads the sound of calls. */
export interface NativeRouteState {
  current: RouteWord
  available: RouteWord[]
  active?: boolean
  user?: RouteWord
}

interface CallMode {
  /** Other sound may go on beside it. */
  mix: boolean
  defaultSpeaker: false
  microphone: boolean
}

interface CallAudioPlugin {
  requestCallPermissions(media: { video: boolean }): Promise<Record<string, unknown>>
  openAppSettings(): Promise<unknown>
  checkPermissions(): Promise<Record<string, unknown>>
  keepMusicPlaying(): Promise<unknown>
  setCamera(state: { on: boolean }): Promise<unknown>
  getRoute(): Promise<unknown>
  start(mode: CallMode & { speaker: false }): Promise<unknown>
  stop(): Promise<unknown>
  setMix(mode: CallMode): Promise<unknown>
  setSpeaker(state: { on: boolean }): Promise<unknown>
  setRoute(choice: { route: RouteWord }): Promise<unknown>
  addListener(event: 'route', listener: (state: unknown) => void): unknown
}

/** Only inside the Android app. */
export const callAudioPlugin = (): CallAudioPlugin | undefined =>
  isNativeAndroid() ? nativePlugin<CallAudioPlugin>('CallAudio') : undefined

export function parseNativeRouteState(value: unknown): NativeRouteState | null {
  const { current, available, active, user } = recordOf(value)
  if (!isRouteWord(current)) return null
  return {
    current,
    available: Array.isArray(available) ? available.filter(isRouteWord) : [],
    ...(typeof active === 'boolean' && { active }),
    ...(isRouteWord(user) && { user }),
  }
}

/** Asks an Android phone for its microphone, and its camera with `video`; true when granted, and everywhere else. */
export async function primeCallPermissions(video: boolean): Promise<boolean> {
  const plugin = callAudioPlugin()
  if (!plugin) return true
  try {
    const granted = await plugin.requestCallPermissions({ video })
    log.info('webrtc', 'android call permissions', granted)
    if (granted.needsSettings === true) {
      log.warn('webrtc', 'диалог разрешений недоступен, ведём в настройки')
      await plugin.openAppSettings().catch(() => {}) // he finds them himself
    }
    return granted.microphone === true && (!video || granted.camera === true)
  } catch (error) {
    log.warn('webrtc', 'call permission request failed', error)
    return true
  }
}

export const ensureAndroidMicPermission = (): Promise<boolean> => primeCallPermissions(false)
export const ensureAndroidCamPermission = (): Promise<boolean> => primeCallPermissions(true)

const PERMISSIONS = ['granted', 'denied', 'prompt', 'prompt-with-rationale'] as const
type PermissionWord = (typeof PERMISSIONS)[number] | 'unknown'

export async function inspectAndroidCallPermissions(): Promise<Record<'microphone' | 'camera', PermissionWord>> {
  const answer = await callAudioPlugin()
    ?.checkPermissions()
    .catch(() => undefined)
  const word = (value: unknown) => PERMISSIONS.find((known) => known === value) ?? 'unknown'
  return { microphone: word(answer?.microphone), camera: word(answer?.camera) }
}

/** Android stops other apps' music when a microphone opens; this lets it play on. */
export async function keepMusicPlaying(): Promise<void> {
  await callAudioPlugin()?.keepMusicPlaying()
}

/** Tells an Android phone whether a call uses its camera. */
export async function notifyNativeCamera(on: boolean): Promise<void> {
  await callAudioPlugin()
    ?.setCamera({ on })
    .catch(() => {}) // only its own notice depends on it
}

export async function getNativeRoute(): Promise<NativeRouteState | null> {
  const answer = await callAudioPlugin()
    ?.getRoute()
    .catch(() => null)
  return parseNativeRouteState(answer)
}

/** Undefined when the phone refused to tell. */
export async function addNativeRouteListener(
  listener: (state: NativeRouteState) => void,
): Promise<(() => void) | undefined> {
  try {
    const handle = await callAudioPlugin()?.addListener('route', (value) => {
      const state = parseNativeRouteState(value)
      if (state) listener(state)
    })
    return () => void (handle as { remove?: () => unknown } | undefined)?.remove?.()
  } catch (error) {
    log.warn('call', 'route listener failed', error)
    return undefined
  }
}
