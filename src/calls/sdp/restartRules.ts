import type { Element } from '@xmpp/client-core'
import type { JingleRole } from '@/calls/sdp/directions'
import { contentTransport } from '@/calls/sdp/jingleToSdp'
import { attributeValues } from '@/calls/sdp/sdpLines'
import { bareJid, jidResource } from '@/core/jid'
import { NS } from '@/core/namespaces'

/**
 * How a device restarts its connection: this program's with transport-replace and transport-accept, others with
 * transport-info alone.
 */
export type RestartDialect = 'replace' | 'info'

export const dialectForJid = (jid: string): RestartDialect =>
  jid.toLowerCase().includes('/tremzorchat') ? 'replace' : 'info'

const valuesIn = (sdp: string | null | undefined, name: string) => attributeValues((sdp ?? '').split(/\r?\n/), name)

export const sdpUfrags = (sdp: string | null | undefined): string[] => [...new Set(valuesIn(sdp, 'ice-ufrag'))]

export const sdpSetup = (sdp: string | null | undefined): string | undefined =>
  valuesIn(sdp, 'setup')[0]?.toLowerCase() || undefined

const isFixed = (setup: string | undefined) => setup === 'active' || setup === 'passive'

/** A restart keeps the DTLS connection, and with it who opened it. */
export function restartSetup(
  remoteSdp: string | null | undefined,
  localSdp: string | null | undefined,
): string | undefined {
  const remote = sdpSetup(remoteSdp)
  if (isFixed(remote)) return remote
  return { active: 'passive', passive: 'active' }[sdpSetup(localSdp) ?? '']
}

export const jingleSetup = (jingle: Element): string | undefined =>
  jingle
    .getChildren('content')
    .map((content) => contentTransport(content)?.getChild('fingerprint', NS.JINGLE_DTLS))
    .find((fingerprint) => fingerprint)
    ?.attrs.setup?.toLowerCase() || undefined

export interface TransportState {
  /** It brings credentials that the peer's description doesn't have. */
  newUfrag: boolean
  /** We have an offer out that isn't answered. */
  offerPending: boolean
  /** The peer has taken our restart. */
  acknowledged?: boolean
  dialect?: RestartDialect
  /** That the transport announces. */
  setup?: string
  answerNeedsAck?: boolean
}

/** What a peer's transport action means; a stray one is no answer to anything of ours. */
export function classifyTransportAction(
  action: string,
  { newUfrag, offerPending, acknowledged = true, dialect, setup: anySetup, answerNeedsAck = false }: TransportState,
): 'offer' | 'answer' | 'candidates' | 'stray' {
  const setup = anySetup?.toLowerCase()
  const answerable = offerPending && (acknowledged || !answerNeedsAck)
  if (action === 'transport-replace') return 'offer'
  if (action === 'transport-accept') return answerable ? 'answer' : 'stray'
  if (action !== 'transport-info') return 'stray'
  if (!newUfrag) return 'candidates'
  if (setup === 'actpass') return 'offer'
  if (dialect === 'replace' && offerPending) return isFixed(setup) ? 'stray' : 'offer'
  if (isFixed(setup)) return answerable ? 'answer' : 'stray'
  return offerPending && acknowledged ? 'answer' : 'offer'
}

export const actionUnsupported = (condition: string, application: string): boolean =>
  application === 'unsupported-info' || condition === 'feature-not-implemented' || condition === 'bad-request'

export const sessionGone = (condition: string, application: string): boolean =>
  application === 'unknown-session' || condition === 'item-not-found'

/** Both restarted at once: the initiator's restart wins. */
export function remoteRestartAction(
  ownRole: JingleRole,
  signalingState: RTCSignalingState,
  ownRestartPending = true,
): 'apply' | 'rollback-apply' | 'ignore' {
  if (signalingState === 'stable') return 'apply'
  if (signalingState !== 'have-local-offer') return 'ignore'
  return ownRole === 'initiator' && ownRestartPending ? 'ignore' : 'rollback-apply'
}

/** How long to wait before restarting, in ms; the responder gives the initiator a head start. Null: no trouble. */
export function recoveryDelay(
  ownRole: JingleRole,
  state: RTCIceConnectionState,
  dialect: RestartDialect,
): number | null {
  if (state !== 'failed' && state !== 'disconnected') return null
  const failed = state === 'failed'
  if (ownRole === 'initiator') return failed ? 0 : 3000
  if (dialect === 'replace') return failed ? 1500 : 4500
  return failed ? 8000 : 10_000
}

/** A program that starts anew changes only what follows the last dot of its resource. */
export function resourceStem(jid: string): string {
  const resource = jidResource(jid).toLowerCase()
  const dot = resource.lastIndexOf('.')
  return `${bareJid(jid)}/${dot < 0 ? resource : resource.slice(0, dot)}`
}

/** Which of the peer's devices to talk to after its online ones changed; null when none is certain. */
export function choosePeerResource(
  current: string | null,
  before: readonly string[],
  now: readonly string[],
  dead: ReadonlySet<string> = new Set(),
): string | null {
  const candidates = now.filter((jid) => !dead.has(jid))
  if (current && candidates.includes(current)) return current
  const added = candidates.filter((jid) => !before.includes(jid))
  if (!current) return added.at(-1) ?? null

  const onlyOne = (jids: string[]) => {
    const same = jids.filter((jid) => resourceStem(jid) === resourceStem(current))
    return same.length === 1 ? same[0] : undefined
  }
  return onlyOne(added) ?? (dead.has(current) ? onlyOne(candidates) : undefined) ?? current
}

/** Both added a content at once: the initiator's stands. */
export const contentAddGlare = (ownRole: JingleRole): 'reject-theirs' | 'yield-ours' =>
  ownRole === 'initiator' ? 'reject-theirs' : 'yield-ours'

const isOwnClientJid = (jid: string): boolean => jidResource(jid).toLowerCase().startsWith('tremzorchat.')

/** How long a content-add may stay unanswered; a device of this program answers at once, or can't. */
export const contentAddWait = (peer: string): { ms: number; silenceMeansUnsupported: boolean } =>
  isOwnClientJid(peer) ? { ms: 12_000, silenceMeansUnsupported: true } : { ms: 45_000, silenceMeansUnsupported: false }

export const RENEGOTIATING_REASON = 'renegotiating'
export const isRenegotiatingReason = (reason: string): boolean => reason.trim() === RENEGOTIATING_REASON
