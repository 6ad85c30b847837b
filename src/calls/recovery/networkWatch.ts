import { resourcesOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { type Call, untilOver } from '@/calls/lifecycle/call'
import { isGoing } from '@/calls/lifecycle/currentCall'
import { beginRecovery } from '@/calls/recovery/callRecovery'
import {
  iceAlive,
  MAX_ICE_RESTARTS,
  restartAfterMove,
  scheduleRestart,
  stopRestartTimer,
} from '@/calls/recovery/ownRestart'
import { movePeer } from '@/calls/recovery/peerAddress'
import { giveUpTurn } from '@/calls/recovery/restartState'
import { callReport } from '@/calls/report/callReport'
import { choosePeerResource } from '@/calls/sdp/restartRules'
import { sendModify } from '@/calls/video/videoDirection'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'

/** Follows the peer to a new address, and mends the call once the connection to the server is back. */
export function watchNetwork(call: Call): void {
  /** A break of our own server connection hides all devices for a moment: one that comes back then is no new one. */
  const seen = new Set(resourcesOf(call.session.peerJid))
  let ownJid = getLocalJid()
  const unsubscribe = useSession.subscribe((now, before) => {
    if (!isGoing(call)) return
    if (now.conn === 'online' && before.conn !== 'online') {
      const jid = getLocalJid()
      if (jid && jid !== ownJid) callReport('info', `свой адрес после переподключения: ${jid}`)
      ownJid = jid ?? ownJid
      onStreamBack(call)
    }
    if (now.contacts === before.contacts) return
    const resources = resourcesOf(call.session.peerJid)
    const chosen = choosePeerResource(call.peerFullJid ?? null, [...seen], resources, call.restart.deadResources)
    for (const jid of resources) seen.add(jid)
    if (movePeer(call, chosen)) restartAfterMove(call)
  })
  untilOver(call, unsubscribe)
}

function onStreamBack(call: Call): void {
  const { restart } = call
  void sendModify(call) // a camera may have been turned on or off while offline
  if (!call.everConnected || iceAlive(call)) {
    restart.wanted = false
    return
  }
  const reason = 'переподключение XMPP'
  if (!restart.recoveringSince) beginRecovery(call, reason, call.media?.pc.iceConnectionState ?? 'failed')
  if (restart.wanted) callReport('info', 'отложенный перезапуск ICE – отправляем')
  giveUpTurn(restart)
  restart.wanted = false
  restart.ownRestarts = Math.min(restart.ownRestarts, MAX_ICE_RESTARTS - 1) // lost with the connection: one more try
  stopRestartTimer(call)
  scheduleRestart(call, reason, 'failed')
}
