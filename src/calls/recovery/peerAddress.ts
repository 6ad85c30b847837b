import { resourcesOf } from '@/core/session/contactOf'
import type { Call } from '@/calls/lifecycle/call'
import { callReport } from '@/calls/report/callReport'
import { choosePeerResource, dialectForJid, resourceStem } from '@/calls/sdp/restartRules'

/** Another device of the peer may speak another way of restarts. */
export function adoptPeerDialect({ restart }: Call, before: string | undefined, now: string): void {
  const dialect = dialectForJid(now)
  if (dialect !== dialectForJid(before ?? '')) restart.dialect = dialect
}

/** True when the call moved to that address. */
export function movePeer(call: Call, to: string | null): boolean {
  const { peerFullJid, restart } = call
  if (!to || to === peerFullJid) return false
  callReport('info', `собеседник переподключился: ${to}`)
  adoptPeerDialect(call, peerFullJid, to)
  call.peerFullJid = to
  restart.peerGuessed = true
  return true
}

/** The device said that it knows no such call. True when the call moved to another one. */
export function markPeerGone(call: Call, device: string): boolean {
  const { deadResources } = call.restart
  deadResources.add(device)
  callReport('warn', `адрес ${device} звонок не знает – ждём настоящий`)
  const now = resourcesOf(call.session.peerJid)
  return movePeer(call, choosePeerResource(call.peerFullJid ?? null, now, now, deadResources))
}

/** Others that the peer may have come back under. */
export const guessAlternatives = (call: Call): string[] =>
  resourcesOf(call.session.peerJid).filter(
    (jid) =>
      jid !== call.peerFullJid &&
      jid.includes('/') &&
      !call.restart.deadResources.has(jid) &&
      resourceStem(jid) === resourceStem(call.peerFullJid ?? ''),
  )
