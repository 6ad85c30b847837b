import { userErrorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import { useSession } from '@/core/session/sessionStore'
import { untilSession } from '@/core/session/untilSession'
import { wait } from '@/core/wait'
import { answerOffer } from '@/calls/jingle/offerAndAnswer'
import { prepareMedia } from '@/calls/jingle/prepareMedia'
import { type Call, callTimer, peerAddress } from '@/calls/lifecycle/call'
import { callStep, microphoneRefusal, sendCallMessage, sendCallNotice } from '@/calls/lifecycle/callMessages'
import { LineBroke, NO_LINE, takeVoice } from '@/calls/lifecycle/callVoice'
import { currentCall, endLocally, isGoing, setState } from '@/calls/lifecycle/currentCall'
import { noteRefusal } from '@/calls/lifecycle/dealtCalls'
import { repeatWithEachLine, say, sayAgain } from '@/calls/lifecycle/lastWord'
import { tellOwnTalk } from '@/calls/lifecycle/ownTalks'
import { MIC_PROMPT_NOTE } from '@/calls/lifecycle/startCall'
import { armConnecting } from '@/calls/recovery/callRecovery'

/** An answer on a server connection that comes back counts: the caller still waits. */
const LINE_WAIT_MS = 15_000
const OFFER_WAIT_MS = 30_000
const ASK_AGAIN_MS = 4000
const LOOK_MS = 100
/** A microphone that isn't open by then waits for the user's word. */
const HINT_AFTER_MS = 1000

const isOnline = () => useSession.getState().conn === 'online'

const proceed = (call: Call) =>
  say(call, () => sendCallMessage(peerAddress(call), callStep('proceed', call.session.id)))

/**
 * While this device had no server connection, the user may have answered on another one, and taking its voice would end
 * the talk. The caller knows: he makes an offer, or turns this device away.
 */
async function untilOffered(call: Call): Promise<void> {
  setState(call, { note: 'Ждём связь с сервером…' })
  if (!(await untilSession(isOnline, LINE_WAIT_MS))) throw new Error(NO_LINE)
  setState(call, { note: undefined })
  if (isGoing(call)) await proceed(call)
  for (let waited = LOOK_MS; isGoing(call) && !call.parkedInitiate; waited += LOOK_MS) {
    if (waited > OFFER_WAIT_MS) throw new Error(NO_LINE)
    await wait(LOOK_MS)
    if (waited % ASK_AGAIN_MS === 0) sayAgain(call) // his answer may have been lost
  }
}

/** False when the call went on without this device. A server connection that breaks meanwhile only delays it. */
async function takeVoiceOnceOnline(call: Call): Promise<boolean> {
  for (let isLineNew = !isOnline(); ; isLineNew = true) {
    if (isLineNew) await untilOffered(call)
    if (!isGoing(call)) return false
    try {
      return await takeVoice(call)
    } catch (error) {
      if (!(error instanceof LineBroke) || !isGoing(call)) throw error
      log.warn('call', 'no voice yet', error)
      await wait(LOOK_MS)
    }
  }
}

async function openMicrophone(call: Call): Promise<void> {
  const stopHint = callTimer(call, HINT_AFTER_MS, () => {
    setState(call, { note: MIC_PROMPT_NOTE })
    void sendCallNotice(peerAddress(call), callStep('accept', call.session.id)) // the caller would give up
  })
  await prepareMedia(call)
  stopHint()
  if (isGoing(call) && call.session.note) setState(call, { note: undefined })
}

/** Takes the ringing call. Never rejects: the call itself says what went wrong. */
export async function acceptIncoming(): Promise<void> {
  const call = currentCall()
  if (!call || !isGoing(call) || call.session.direction !== 'incoming' || call.acceptedHere) return
  const { id } = call.session
  const caller = peerAddress(call)
  let refusal = callStep('reject', id)
  call.acceptedHere = true
  setState(call, { state: 'connecting' })
  tellOwnTalk(call) // also to one that wakes up later: it is invited too, as long as the caller hears no voice
  repeatWithEachLine(call)
  try {
    if (!(await takeVoiceOnceOnline(call))) return
    await openMicrophone(call).catch((error: unknown) => {
      refusal = microphoneRefusal(id)
      throw error
    })
    if (!isGoing(call)) return
    const { parkedInitiate } = call
    call.parkedInitiate = undefined
    armConnecting(call)
    if (parkedInitiate) await answerOffer(call, parkedInitiate.from, parkedInitiate.jingle)
    else await proceed(call)
  } catch (error) {
    if (!isGoing(call)) return
    log.error('call', 'acceptIncoming failed', error)
    noteRefusal(refusal)
    void sendCallNotice(caller, refusal)
    endLocally(call, 'failed', userErrorText(error))
  }
}
