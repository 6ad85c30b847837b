import { addressCounters } from '@/calls/jingle/negotiation'
import { terminateSession } from '@/calls/jingle/sendJingle'
import { type Call, callTimer } from '@/calls/lifecycle/call'
import { endLocally, isGoing } from '@/calls/lifecycle/currentCall'
import { sendCallNotice, callStep } from '@/calls/lifecycle/callMessages'
import { callReport } from '@/calls/report/callReport'

const GRACE_MS = 8000
/** From the answer until both hear each other. */
const CONNECT_MS = 60_000

function failToConnect(call: Call, reason: string): void {
  const { pc } = call.media ?? {}
  callReport('error', `связь не установилась (${reason})`, {
    соединение: pc?.connectionState,
    ICE: pc?.iceConnectionState,
    ...addressCounters(call.negotiation),
  })
  // Of two devices that answered at once the caller talks to the other one: it must hear nothing from this one.
  const isForgotten = call.role === 'responder' && !call.negotiation.remoteSet
  if (call.peerFullJid && !isForgotten) {
    void terminateSession(call, 'connectivity-error')
    void sendCallNotice(call.peerFullJid, callStep('finish', call.session.id))
  }
  endLocally(call, 'failed', `Связь потеряна (${reason})`)
}

/** The other program may have died after the answer: no connection would ever report that. */
export function armConnecting(call: Call): void {
  callTimer(call, CONNECT_MS, () => {
    if (isGoing(call) && !call.everConnected) failToConnect(call, 'нет ответа')
  })
}

/** Trouble of a connection. One that never was whole gets a grace, in which it may still come about. */
export function onConnectionTrouble(call: Call, reason: string): void {
  const { restart } = call
  if (!isGoing(call) || call.everConnected || restart.stopDeadline) return
  restart.stopDeadline = callTimer(call, GRACE_MS, () => {
    restart.stopDeadline = undefined
    if (!isGoing(call)) return
    const { connectionState, iceConnectionState = 'closed' } = call.media?.pc ?? {}
    if (connectionState === 'connected' || ['connected', 'completed', 'checking'].includes(iceConnectionState)) return
    failToConnect(call, reason)
  })
}
