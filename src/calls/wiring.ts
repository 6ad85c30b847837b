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
  afterStart.join(loadCallEngine)
  // The phone may have been woken for a call.
  if (detectPlatform() === 'android') loadCallEngine().catch(() => {})
}
