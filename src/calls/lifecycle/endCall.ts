import { wait } from '@/core/wait'
import { terminateSession } from '@/calls/jingle/sendJingle'
import { type Call, peerAddress } from '@/calls/lifecycle/call'
import { callStep, sendCallNotice } from '@/calls/lifecycle/callMessages'
import { isLiveCall } from '@/calls/lifecycle/callSession'
import { currentCall, endLocally, resetTones, setState, silenceTones } from '@/calls/lifecycle/currentCall'
import { noteRefusal, tellOwnDevices } from '@/calls/lifecycle/dealtCalls'
import { isUnanswered } from '@/calls/lifecycle/noAnswer'
import type { Element } from '@/xmpp/client/createXmppClient'

/** The keys may be gone soon, but a dead server connection must not hold anybody up. */
const GOODBYE_MS = 1000

/** Tells everybody concerned that the user has hung up. */
function sayGoodbye(call: Call, silent: boolean): Promise<unknown>[] {
  const { id, peerJid, direction } = call.session
  if (!isLiveCall(call.session)) return []
  const ringsOnly = isUnanswered(call.session)
  if (ringsOnly && direction === 'outgoing') return [sendCallNotice(peerJid, callStep('retract', id))]
  // Somebody who signs out here may still answer on another device.
  if (ringsOnly && silent) return []
  // A caller who hasn't heard of the answer yet rings on after a "finish".
  const goodbye = callStep(direction === 'incoming' && !call.everConnected ? 'reject' : 'finish', id)
  if (goodbye.name === 'reject') noteRefusal(goodbye)
  return [
    sendCallNotice(peerAddress(call), goodbye),
    terminateSession(call, 'success'),
    ...(ringsOnly ? [tellOwnDevices('reject', id)] : []),
  ]
}

/** Settles once the peer was told, after a second at the latest. The call itself is over at once. */
export async function hangUp({ silent = false }: { silent?: boolean } = {}): Promise<void> {
  if (silent) silenceTones()
  const call = currentCall()
  if (!call) return resetTones()
  if (call.ending) return
  call.ending = true
  const goodbye = Promise.all(sayGoodbye(call, silent))
  endLocally(call, 'ended')
  await Promise.race([goodbye, wait(GOODBYE_MS)])
}

/** Declines for all devices of the account. */
export function refuse(caller: string, word: Element): void {
  noteRefusal(word)
  void tellOwnDevices('reject', word.attrs.id!)
  void sendCallNotice(caller, word)
}

export function rejectIncoming(): void {
  const call = currentCall()
  if (!call) return
  const caller = peerAddress(call)
  endLocally(call, 'ended')
  refuse(caller, callStep('reject', call.session.id))
}

/** The call goes no further. After the answer the peer must be told, or it would wait with an open microphone. */
export function failCall(call: Call, message: string): void {
  if (call !== currentCall() || !isLiveCall(call.session)) return
  const { state, id } = call.session
  if (state === 'connecting' || state === 'active') void sendCallNotice(peerAddress(call), callStep('finish', id))
  setState(call, { state: 'failed', error: message, note: undefined })
}
