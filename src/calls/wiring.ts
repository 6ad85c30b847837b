import { afterStart } from '@/core/afterStart'
import { loadPart } from '@/core/partMissing'
import { detectPlatform } from '@/core/platform/detect'
import {
  androidDisplaySources,
  androidScreenCaptureAvailable as androidScreenSlot,
  displayCaptureSupported as captureSupportedSlot,
  minimizeCall as minimizeSlot,
  setToneAudioContext as toneContextSlot,
  startDisplayCapture,
  stopStreamTracks as stopCaptureSlot,
} from '@/core/ports'
import { androidScreenCaptureAvailable, displayCaptureSupported } from '@/calls/capture/captureSupport'
import { stopStreamTracks } from '@/calls/capture/captureTracks'
import {
  answerCabinKeys,
  callReplyFor,
  hangUpSilently,
  loadCallEngine,
  minimizeCall,
  noteCallsWhileAway,
  noteUnopened,
  openCallIq,
  takeCallIq,
  takeCallMessage,
} from '@/calls/engineDoor'
import { setToneAudioContext } from '@/calls/sound/toneContext'
import { microphoneConstraints } from '@/chat/ports'
import { applyAudioOutput, ensureAndroidCamPermission, keepMusicPlaying, transferIceServers } from '@/media/ports'
import {
  callIqs,
  callsWhileAway,
  callIqTakers,
  control,
  hangUpSilently as hangUpSlot,
  messageTakers,
} from '@/xmpp/ports'

/** Plugs calls into the session. The engine behind the door loads once the chats stand, or with the first signal. */
export function wireCalls(): void {
  messageTakers.join(takeCallMessage)
  callIqTakers.join(takeCallIq)
  control.noteUnopened.connect(noteUnopened)
  callsWhileAway.connect(noteCallsWhileAway)
  callIqs.open.connect(openCallIq)
  callIqs.replyFor.connect(callReplyFor)
  callIqs.answerCabinKeys.connect(answerCabinKeys)
  hangUpSlot.connect(hangUpSilently)
  minimizeSlot.connect(minimizeCall)
  toneContextSlot.connect(setToneAudioContext)
  microphoneConstraints.connect(async () =>
    (await loadPart(import('@/calls/devices/captureConstraints'))).microphoneConstraints(),
  )
  applyAudioOutput.connect((element) => {
    void import('@/calls/devices/mediaDevices').then((devices) => devices.applyAudioOutput(element)).catch(() => {})
  })
  ensureAndroidCamPermission.connect(async () =>
    (await loadPart(import('@/calls/sound/nativeCallAudio'))).ensureAndroidCamPermission(),
  )
  keepMusicPlaying.connect(async () => (await loadPart(import('@/calls/sound/nativeCallAudio'))).keepMusicPlaying())
  captureSupportedSlot.connect(displayCaptureSupported)
  androidScreenSlot.connect(androidScreenCaptureAvailable)
  androidDisplaySources.connect(async () =>
    (await loadPart(import('@/calls/capture/androidScreen'))).androidDisplaySources(),
  )
  stopCaptureSlot.connect(stopStreamTracks)
  startDisplayCapture.connect(async (options) =>
    (await loadPart(import('@/calls/capture/displayCapture'))).startDisplayCapture(options),
  )
  transferIceServers.connect(async () => (await loadPart(import('@/calls/ice/accountServers'))).accountIceServers())
  afterStart.join(loadCallEngine)
  // The phone may have been woken for a call.
  if (detectPlatform() === 'android') loadCallEngine().catch(() => {})
}
