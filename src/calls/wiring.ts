import { afterStart } from '@/core/afterStart'
import { detectPlatform } from '@/core/platform/detect'
import { minimizeCall as minimizeSlot } from '@/core/ports'
import {
  answerCabinKeys,
  callReplyFor,
  hangUpSilently,
  loadCallEngine,
  minimizeCall,
  openCallIq,
  takeCallIq,
  takeCallMessage,
} from '@/calls/engineDoor'
import { microphoneConstraints } from '@/chat/ports'
import { applyAudioOutput, transferIceServers } from '@/media/ports'
import { callIqs, callIqTakers, hangUpSilently as hangUpSlot, messageTakers } from '@/xmpp/ports'

/** Plugs calls into the session. The engine behind the door loads once the chats stand, or with the first signal. */
export function wireCalls(): void {
  messageTakers.join(takeCallMessage)
  callIqTakers.join(takeCallIq)
  callIqs.open.connect(openCallIq)
  callIqs.replyFor.connect(callReplyFor)
  callIqs.answerCabinKeys.connect(answerCabinKeys)
  hangUpSlot.connect(hangUpSilently)
  minimizeSlot.connect(minimizeCall)
  microphoneConstraints.connect(async () =>
    (await import('@/calls/devices/captureConstraints')).microphoneConstraints(),
  )
  applyAudioOutput.connect((element) => {
    void import('@/calls/devices/mediaDevices').then((devices) => devices.applyAudioOutput(element)).catch(() => {})
  })
  transferIceServers.connect(async () => (await import('@/calls/ice/accountServers')).accountIceServers())
  afterStart.join(loadCallEngine)
  // The phone may have been woken for a call.
  if (detectPlatform() === 'android') loadCallEngine().catch(() => {})
}
