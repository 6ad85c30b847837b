import { errorText } from '@/core/errorText'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { answerOffer } from '@/calls/jingle/offerAndAnswer'
import { prepareMedia } from '@/calls/jingle/prepareMedia'
import { peerAddress } from '@/calls/lifecycle/call'
import { callStep, sendCallMessage, sendCallNotice } from '@/calls/lifecycle/callMessages'
import { takeVoice } from '@/calls/lifecycle/callVoice'
import { currentCall, endLocally, isGoing, setState } from '@/calls/lifecycle/currentCall'
import { armConnecting } from '@/calls/recovery/callRecovery'
import { getLocalJid, getXmpp } from '@/xmpp/client/sessionRuntime'

/** Takes the ringing call. Never rejects: the call itself says what went wrong. */
export async function acceptIncoming(): Promise<void> {
  const call = currentCall()
  if (!call || !getXmpp() || !isGoing(call) || call.session.direction !== 'incoming' || call.acceptedHere) return
  const { id } = call.session
  const caller = peerAddress(call)
  call.acceptedHere = true
  setState(call, { state: 'connecting' })
  sendCallMessage(bareJid(getLocalJid()), callStep('accept', id)).catch((error: unknown) =>
    log.warn('call', 'не вышло сообщить своим устройствам', error),
  )
  try {
    if (!(await takeVoice(call))) return
    await prepareMedia(call)
    if (!isGoing(call)) return
    const { parkedInitiate } = call
    call.parkedInitiate = undefined
    if (parkedInitiate) await answerOffer(call, parkedInitiate.from, parkedInitiate.jingle)
    else await sendCallMessage(peerAddress(call), callStep('proceed', id))
    armConnecting(call)
  } catch (error) {
    if (!isGoing(call)) return
    log.error('call', 'acceptIncoming failed', error)
    void sendCallNotice(caller, callStep('reject', id))
    endLocally(call, 'failed', errorText(error))
  }
}
