import { childElements } from '@/core/elements'
import { toHex } from '@/core/bytes'
import { NS } from '@/core/namespaces'
import { type Element, NS_STANZAS, xml } from '@/xmpp/client/createXmppClient'

/* What a device and its own server say about who has the account's voice. */

const VOICE_NS = 'urn:tremzor:voice-owner:1'
const RESUME_FEATURE = 'urn:tremzor:voice-owner:resume:1'
const VOICE_TOKEN_PATTERN = /^[A-Za-z\d-]{12,80}$/

export type VoiceKind = 'call' | 'room'

export const voiceRequestId = (): string => toHex(crypto.getRandomValues(new Uint8Array(12)))

const toServer = (type: 'get' | 'set', domain: string, child: Element) =>
  xml('iq', { type, to: domain, id: `vown-${voiceRequestId()}` }, child)

export const featureQuery = (domain: string): Element => toServer('get', domain, xml('query', { xmlns: NS.DISCO_INFO }))

type VoiceCommand = { action: 'claim'; kind: VoiceKind } | { action: 'renew' | 'resume' | 'release'; token: string }

export const voiceCommand = (domain: string, request: string, { action, ...rest }: VoiceCommand): Element =>
  toServer('set', domain, xml('voice', { xmlns: VOICE_NS, v: '1', action, request, ...rest }))

/** What the server can do with voices; null when its answer makes no sense. */
export function readFeatures(answer: Element): { coordinates: boolean; resumes: boolean } | null {
  const queries = answer.getChildren('query', NS.DISCO_INFO)
  if (queries.length !== 1) return null
  const features = queries[0]!.getChildren('feature').map(({ attrs }) => attrs.var)
  return { coordinates: features.includes(VOICE_NS), resumes: features.includes(RESUME_FEATURE) }
}

/** The token of a grant; null for anything but the answer to this request. `held`: the token that it must repeat. */
export function readGrant(answer: Element, request: string, held?: string): string | null {
  const voices = answer.getChildren('voice', VOICE_NS)
  if (voices.length !== 1) return null
  const { v, request: answered, token = '', ttl } = voices[0]!.attrs
  const isGrant = v === '1' && answered === request && ttl === '60' && VOICE_TOKEN_PATTERN.test(token)
  return isGrant && (held === undefined || token === held) ? token : null
}

/** Whether the message takes the voice away that this request got. */
export function isRevocation(message: Element, request: string, held: string | undefined): boolean {
  if (!message.is('message') || message.attrs.type !== 'headline') return false
  const { v, state, request: named, token = '' } = message.getChild('voice', VOICE_NS)?.attrs ?? {}
  const isOurs = v === '1' && state === 'revoked' && named === request && VOICE_TOKEN_PATTERN.test(token)
  return isOurs && (held === undefined || token === held)
}

export const refusalCondition = (answer: Element): string =>
  childElements(answer.getChild('error')).find(({ name, attrs }) => attrs.xmlns === NS_STANZAS && name !== 'text')
    ?.name ?? 'unknown'

/** Stored or passed on by somebody: it says nothing about now. */
export const isRelayedStanza = (stanza: Element): boolean =>
  Boolean(
    stanza.getChild('delay', NS.DELAY) ??
    stanza.getChild('x', 'jabber:x:delay') ??
    stanza.getChild('forwarded', NS.FORWARD) ??
    stanza.getChild('received', NS.CARBONS) ??
    stanza.getChild('sent', NS.CARBONS) ??
    stanza.getChild('result', NS.MAM),
  )
