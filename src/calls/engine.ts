import { takeCallIq } from '@/calls/jingle/takeCallIq'
import { callController } from '@/calls/lifecycle/callController'
import { startPushedCalls } from '@/calls/lifecycle/pushedCalls'
import { noteCallsWhileAway } from '@/calls/lifecycle/callsWhileAway'
import { noteUnheard } from '@/calls/lifecycle/unheardCalls'
import { takeCallMessage } from '@/calls/lifecycle/takeCallMessage'
import { answerCabinKeysRequest } from '@/calls/sealing/cabinKeys'
import { openCallIq } from '@/calls/sealing/openCallIq'
import { callReplyFor } from '@/calls/sealing/sealedReplies'

/* What the door opens: everything of calls that the first load can do without. */

startPushedCalls()

export const engine = {
  takeCallIq,
  takeCallMessage,
  noteUnheard,
  noteCallsWhileAway,
  openCallIq,
  callReplyFor,
  answerCabinKeysRequest,
  callController,
}
