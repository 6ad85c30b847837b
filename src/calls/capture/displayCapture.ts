import { startAndroidScreenCapture } from '@/calls/capture/androidScreen'
import { tellCaptureEvent } from '@/calls/capture/captureEvents'
import { DisplayCaptureError, NOT_ISOLATED, soundFailure, toDisplayCaptureError } from '@/calls/capture/captureErrors'
import { type CaptureHold, holdDesktopCapture } from '@/calls/capture/captureHold'
import { hasLiveVideo, requireLiveVideo, stopCaptureTrack, stopStreamTracks } from '@/calls/capture/captureTracks'
import { checkDisplayAudio, displayMediaConstraints, isWithoutOwnSound } from '@/calls/capture/displayConstraints'
import { startNativeDisplayAudio } from '@/calls/capture/nativeDisplayAudio'
import { isSelectableAudioInputId, openSelectedAudioInput } from '@/calls/capture/selectedAudioInput'
import { platformBridge, shellHas } from '@/core/platform/bridgeTypes'
import { detectPlatform } from '@/core/platform/detect'
import type { DisplayCaptureOptions } from '@/core/ports'
import { taskQueue } from '@/core/taskQueue'

const LOOK_EVERY_MS = 200

/** Two captures never ask the user at the same time. */
export const serializeDisplayCapture = taskQueue()

/** One request, from its turn until its stream is handed over. */
interface Attempt {
  options: DisplayCaptureOptions
  /** Throws when nobody waits any more. */
  check: () => void
  /** For what lives as long as the capture: the request counts only until the stream is handed over. */
  wanted: () => boolean
  hold?: CaptureHold
  stream?: MediaStream
}

/**
 * The one way to a screen's picture and sound. `isCurrent`: whether anybody still waits for them. Once the stream is
 * handed over it lives until its tracks are stopped, with `stopCaptureTrack`, or its picture ends.
 */
export async function startDisplayCapture(
  options: DisplayCaptureOptions,
  isCurrent: () => boolean = () => true,
): Promise<MediaStream> {
  let handedOver = false
  const attempt: Attempt = {
    options,
    check() {
      if (!isCurrent()) throw new Error('nobody waits for this capture')
    },
    wanted: () => handedOver || isCurrent(),
  }
  const poll = setInterval(() => isCurrent() || stopStreamTracks(attempt.stream), LOOK_EVERY_MS)
  try {
    return await serializeDisplayCapture(async () => {
      attempt.check()
      tellCaptureEvent('DISPLAY_CAPTURE_REQUESTED')
      const stream = await (detectPlatform() === 'android' ? captureAndroid(attempt) : captureDesktop(attempt))
      tellCaptureEvent('DISPLAY_CAPTURE_STARTED')
      handedOver = true
      return stream
    })
  } catch (error) {
    stopStreamTracks(attempt.stream)
    const failure = toDisplayCaptureError(error)
    if (isCurrent()) tellCaptureEvent(failure.code)
    throw failure
  } finally {
    clearInterval(poll)
    attempt.hold?.finish(attempt.stream)
  }
}

/** An input of one's own takes the place of the device's sound, and only a source chosen beforehand can have one. */
function chosenInput({ audio, audioInputId, sourceId, audioSelection }: DisplayCaptureOptions): string | undefined {
  if (!audio || audioInputId === undefined) return undefined
  const possible = sourceId && shellHas('prepareDisplayCapture') && !audioSelection
  if (possible && isSelectableAudioInputId(audioInputId)) return audioInputId
  throw soundFailure('Выберите отдельный аудиовход в окне демонстрации Windows.')
}

async function captureAndroid(attempt: Attempt): Promise<MediaStream> {
  const { options, check, wanted } = attempt
  chosenInput(options)
  attempt.hold = holdDesktopCapture()
  const stream = (attempt.stream = await startAndroidScreenCapture(options, wanted))
  check()
  requireLiveVideo(stream)
  if (options.audio) checkDisplayAudio(stream)
  return stream
}

async function captureDesktop(attempt: Attempt): Promise<MediaStream> {
  const { options, check } = attempt
  const { sourceId, audio } = options
  const input = chosenInput(options)
  const prepared = Boolean(sourceId) && shellHas('prepareDisplayCapture')
  const fromShell = prepared && audio && !input
  const isolated = Boolean(options.requireOwnAudioRestriction) || options.audioSelection?.mode === 'apps'
  if (fromShell) await requireShellSound(isolated)
  check()
  if (prepared) await prepareSource(options, fromShell)
  check()
  attempt.hold = holdDesktopCapture()
  await attempt.hold.ready
  check()

  const request = prepared ? { ...options, surface: undefined, audio: false } : options
  const stream = (attempt.stream = await navigator.mediaDevices.getDisplayMedia(displayMediaConstraints(request)))
  check()
  requireLiveVideo(stream)

  const wanted = () => attempt.wanted() && hasLiveVideo(stream)
  if (input) {
    dropSound(stream)
    addSound(stream, await openSelectedAudioInput(input, wanted))
  } else if (fromShell) {
    tellCaptureEvent('DISPLAY_NATIVE_AUDIO_REQUESTED')
    check()
    addSound(stream, await startNativeDisplayAudio(sourceId!, isolated, wanted))
    check()
    tellCaptureEvent('DISPLAY_NATIVE_AUDIO_STARTED')
  }
  check()
  requireLiveVideo(stream)
  const isOwnExcluded = Boolean(input) || fromShell || !options.requireOwnAudioRestriction
  if (audio && isOwnExcluded) checkDisplayAudio(stream)
  else if (audio && !isWithoutOwnSound(stream)) dropSound(stream) // what matters is seen all the same
  return stream
}

function dropSound(stream: MediaStream): void {
  for (const track of stream.getAudioTracks()) {
    stream.removeTrack(track)
    stopCaptureTrack(track)
  }
}

function addSound(stream: MediaStream, track: MediaStreamTrack): void {
  try {
    stream.addTrack(track)
  } catch (error) {
    stopCaptureTrack(track)
    throw error
  }
}

/** Refuses before anything is asked for when the shell can't give such a sound. */
async function requireShellSound(isolated: boolean): Promise<void> {
  const bridge = platformBridge()
  const able = bridge?.displayAudioCapabilities
    ? await bridge.displayAudioCapabilities()
    : { isolated: Boolean(await bridge?.displayAudioSupported?.()), system: false }
  if (!able.isolated && (isolated || !able.system)) throw soundFailure(NOT_ISOLATED)
}

async function prepareSource(options: DisplayCaptureOptions, audio: boolean): Promise<void> {
  const { sourceId, requireOwnAudioRestriction, audioSelection } = options
  const ready = await platformBridge()!.prepareDisplayCapture!({
    sourceId: sourceId!,
    audio,
    ...(requireOwnAudioRestriction && { requireOwnAudioRestriction }),
    ...(audioSelection && { audioSelection }),
  })
  if (ready) return
  throw new DisplayCaptureError(
    'DISPLAY_SOURCE_GONE',
    'Источник или выбор звука недоступен. Обновите список. Если одна программа запущена из другой, для раздельного звука откройте её отдельно.',
  )
}
