import { addressCounters } from '@/calls/jingle/negotiation'
import { terminateSession } from '@/calls/jingle/sendJingle'
import { type Call, callTimer, peerAddress } from '@/calls/lifecycle/call'
import { callStep, sendCallNotice } from '@/calls/lifecycle/callMessages'
import { endLocally, isGoing, setState } from '@/calls/lifecycle/currentCall'
import { dropUnansweredRestart, iceAlive, scheduleRestart, stopRestartTimer } from '@/calls/recovery/ownRestart'
import { noteRecovered, RESTART_ANSWER_MS } from '@/calls/recovery/restartState'
import { callReport } from '@/calls/report/callReport'
import { hurryReconnects } from '@/xmpp/client/sessionRuntime'

const GRACE_MS = 8000
/** From the answer until both hear each other. */
const CONNECT_MS = 60_000
const RECOVERY_MS = 30_000

function tellFailure(call: Call): void {
  void terminateSession(call, 'connectivity-error')
  void sendCallNotice(peerAddress(call), callStep('finish', call.session.id))
}

/** A network of a firm or a hotel may let nothing but web pages through. */
export const NO_WAY = 'Сеть не пропустила звонок. Попробуйте другую, например мобильный интернет'

function failToConnect(call: Call, reason: string, text = NO_WAY): void {
  const { pc } = call.media ?? {}
  callReport('error', `связь не установилась (${reason})`, {
    соединение: pc?.connectionState,
    ICE: pc?.iceConnectionState,
    ...addressCounters(call.negotiation),
  })
  // Of two devices that answered at once the caller talks to the other one: it must hear nothing from this one.
  const isForgotten = call.role === 'responder' && !call.negotiation.remoteSet
  if (call.peerFullJid && !isForgotten) tellFailure(call)
  endLocally(call, 'failed', text)
}

/** The other program may have died after the answer: no connection would ever report that. */
export function armConnecting(call: Call): void {
  callTimer(call, CONNECT_MS, () => {
    if (isGoing(call) && !call.everConnected) failToConnect(call, 'нет ответа', 'Связь потеряна (нет ответа)')
  })
}

function stopDeadline({ restart }: Call): void {
  restart.stopDeadline?.()
  restart.stopDeadline = undefined
}

function armDeadline(call: Call, ms: number, action: () => void): void {
  stopDeadline(call)
  call.restart.stopDeadline = callTimer(call, ms, () => {
    call.restart.stopDeadline = undefined // the next trouble must be able to start it again
    if (isGoing(call)) action()
  })
}

/** Trouble of the connection. One that never was whole gets a grace, in which it may still come about. */
export function onConnectionTrouble(call: Call, reason: string, state: RTCIceConnectionState): void {
  if (!isGoing(call)) return
  if (call.everConnected) return beginRecovery(call, reason, state)
  if (call.restart.stopDeadline) return
  armDeadline(call, GRACE_MS, () => {
    const { connectionState, iceConnectionState = 'closed' } = call.media?.pc ?? {}
    if (connectionState === 'connected' || ['connected', 'completed', 'checking'].includes(iceConnectionState)) return
    failToConnect(call, reason)
  })
}

/** The call goes on for half a minute, while both sides look for a new way to each other. */
export function beginRecovery(call: Call, reason: string, state: RTCIceConnectionState): void {
  if (!isGoing(call)) return
  const { restart } = call
  if (!restart.recoveringSince) {
    restart.recoveringSince = Date.now()
    restart.ownRestarts = restart.peerRestarts = 0
    callReport('warn', `связь пропала (${reason}) – восстанавливаем, ждём до ${RECOVERY_MS / 1000} с`)
    setState(call, { state: 'connecting' })
    armDeadline(call, RECOVERY_MS, () => failRecovery(call, reason))
    hurryReconnects(Date.now() + RECOVERY_MS) // without the server no side learns the other's new way
  }
  scheduleRestart(call, reason, state)
}

function failRecovery(call: Call, reason: string): void {
  if (iceAlive(call)) {
    endRecovery(call)
    return setState(call, { state: 'active', error: undefined })
  }
  const seconds = RECOVERY_MS / 1000
  callReport('error', `связь не восстановилась за ${seconds} с (${reason}) – звонок завершён`, {
    попыток: call.restart.ownRestarts,
    ICE: call.media?.pc.iceConnectionState,
    ...addressCounters(call.negotiation),
  })
  tellFailure(call)
  endLocally(call, 'failed', `Связь не восстановилась за ${seconds} с`)
}

/**
 * The old way is back while our restart is on its way. The peer may have taken it already: its answer comes over the
 * server, later than its voice. Taken back at once, each side would have to restart for what the other one then holds.
 */
function giveUpUnanswered(call: Call): void {
  const { restart } = call
  const { token } = restart
  if (!restart.offer) return
  callTimer(call, RESTART_ANSWER_MS, () => {
    if (restart.token === token && iceAlive(call)) void dropUnansweredRestart(call)
  })
}

/** Both hear each other, for the first time or again. */
export function endRecovery(call: Call): void {
  const { restart } = call
  stopRestartTimer(call)
  stopDeadline(call)
  restart.wanted = false
  noteRecovered(restart)
  giveUpUnanswered(call)
  if (!restart.recoveringSince) return
  callReport('ok', `связь восстановлена за ${Math.round((Date.now() - restart.recoveringSince) / 1000)} с`)
  restart.recoveringSince = restart.ownRestarts = restart.peerRestarts = 0
}
