import type { Element } from '@xmpp/client-core'
import { bareJid, isJidShaped } from '@/core/jid'
import { isRecord } from '@/core/json'
import { NS } from '@/core/namespaces'
import { assertElementTree, type ElementTree } from '@/core/protocol/elementTree'

/** Marks a message whose encrypted content is an action of a feature, not something that was said. */
export const CONTROL_NS = 'urn:tremzor:control:encrypted:1'

export type ControlKind = 'call' | 'music' | 'moderation' | 'reactions' | 'link' | 'p2p-file' | 'geo'

export interface ControlEnvelope {
  v: 1
  kind: ControlKind
  /** Bare account of the sender. */
  sender: string
  /** The address it was sent from: a room occupant, a device or an account. */
  senderRoute: string
  recipient: string
  to: string
  type: 'chat' | 'groupchat'
  /** Both ends of a direct handover between two people in a cabin. */
  cabin?: { from: string; to: string }
  issuedAt: number
  nonce: string
  child: ElementTree
}

const JINGLE_STEPS = ['propose', 'proceed', 'reject', 'retract', 'accept', 'ringing', 'finish', 'busy']
const GEO_STEPS = ['geo-ask', 'geo-ok', 'geo-pos', 'geo-off', 'geo-meet', 'geo-status']

const CHILDREN: Readonly<Record<ControlKind, Readonly<Record<string, readonly string[]>>>> = {
  call: { 'urn:xmpp:jingle-message:0': JINGLE_STEPS, [NS.CALL_ENCRYPTED]: ['request'] },
  music: { 'urn:tremzor:music:0': ['music'] },
  moderation: { 'urn:tremzor:cabin-mod:0': ['mute-request'] },
  reactions: { 'urn:xmpp:reactions:0': ['reactions'] },
  link: { 'urn:tremzor:link:0': ['link'] },
  'p2p-file': { 'urn:tremzor:p2p-file:0': ['p2p-file'] },
  geo: { 'urn:tremzor:geo:0': GEO_STEPS },
}

export const isControlKind = (kind: unknown): kind is ControlKind =>
  typeof kind === 'string' && Object.hasOwn(CHILDREN, kind)

/** Each kind carries one element of its own feature and no other. */
export function isAllowedControlChild(
  kind: ControlKind,
  child: Pick<Element | ElementTree, 'name' | 'attrs'>,
): boolean {
  const { xmlns = '', id = '' } = child.attrs
  const names = Object.hasOwn(CHILDREN[kind], xmlns) ? CHILDREN[kind][xmlns]! : []
  return names.includes(child.name) && (kind !== 'call' || (id.length > 0 && id.length <= 256))
}

export const isControlNonce = (nonce: unknown): nonce is string =>
  typeof nonce === 'string' && /^[\da-f-]{32,64}$/i.test(nonce)

const KEYS = ['v', 'kind', 'sender', 'senderRoute', 'recipient', 'to', 'type', 'issuedAt', 'nonce', 'child']
const isBare = (jid: unknown) => isJidShaped(jid) && bareJid(jid) === jid

/** Whether decrypted JSON is an action of a feature. Handovers with a `cabin` never come as chat texts. */
export function isValidControlPayload(value: unknown): value is ControlEnvelope {
  if (!isRecord(value)) return false
  const { v, kind, sender, senderRoute, recipient, to, type, issuedAt, nonce, child } = value
  const keys = Object.keys(value)
  const wellFormed =
    keys.length === KEYS.length &&
    KEYS.every((key) => keys.includes(key)) &&
    v === 1 &&
    isControlKind(kind) &&
    isBare(sender) &&
    isBare(recipient) &&
    isJidShaped(senderRoute) &&
    isJidShaped(to) &&
    (type === 'chat' || type === 'groupchat') &&
    Number.isFinite(issuedAt) &&
    isControlNonce(nonce)
  if (!wellFormed) return false
  try {
    assertElementTree(child)
    return isAllowedControlChild(kind, child)
  } catch {
    return false
  }
}
