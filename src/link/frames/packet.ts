import { fromBase64, toBase64 } from '@/core/bytes'
import { NS } from '@/core/namespaces'
import { detectPlatform } from '@/core/platform/detect'
import { normalizeDeviceNumber } from '@/link/device/deviceNumber'
import { type Element, xml } from '@/xmpp/client/createXmppClient'

/** What the two devices of a pair tell each other. */
const LINK_ACTIONS = [
  'card',
  'find',
  'hello',
  'trusted-hello',
  'challenge',
  'proof',
  'accept',
  'trusted-accept',
  'deny',
  'bye',
  'offer',
  'answer',
  'ice',
  'desk',
] as const
export type LinkAction = (typeof LINK_ACTIONS)[number]

const BODYLESS_ACTIONS: readonly LinkAction[] = ['hello', 'accept', 'deny', 'bye']

/** "windows" is the desktop shell, the only kind that can be controlled. */
export const LINK_KINDS = ['windows', 'android', 'web'] as const
export type LinkKind = (typeof LINK_KINDS)[number]

export interface LinkPacket {
  action: LinkAction
  /** Of the session or search that it belongs to. */
  sid: string
  /** The sender's device number: 9 digits. */
  id: string
  /** The sender's kind of device. */
  kind: LinkKind
  /** The sender's reference time when it was encrypted, in ms. */
  ts: number
  /** The text that the action brings; empty when it brings none. */
  body: string
}

/** A packet as callers make it: sending stamps it. */
export type OutgoingPacket = Omit<LinkPacket, 'ts' | 'body'> & { body?: string }

/** How far the clocks of two devices may differ, and how old a packet may be. */
export const LINK_CLOCK_WINDOW_MS = 60_000

const MAX_BODY_TEXT = 48_000
const MAX_BODY = 36_000

export const ownLinkKind = (): LinkKind => {
  const platform = detectPlatform()
  return platform === 'desktop' ? 'windows' : platform
}

const encodeLinkBody = (text: string): string => toBase64(new TextEncoder().encode(text))

function decodeLinkBody(encoded: string): string | null {
  if (!encoded || encoded.length > MAX_BODY_TEXT || !/^[A-Za-z0-9+/=]+$/.test(encoded)) return null
  try {
    const text = new TextDecoder().decode(fromBase64(encoded))
    return text && text.length <= MAX_BODY ? text : null
  } catch {
    return null
  }
}

export const buildLinkElement = ({ action, sid, id, kind, ts, body }: LinkPacket): Element =>
  xml('link', { xmlns: NS.LINK, action, sid, id, kind, ts: String(ts) }, ...(body ? [bodyElement(body)] : []))

const bodyElement = (body: string) => xml('body', {}, encodeLinkBody(body))

const oneOf = <T extends string>(values: readonly T[], value: string | undefined): T | undefined =>
  values.find((known) => known === value)

/** The packet in a plain element, which never comes from the network but from an opened frame; null for a wrong one. */
export function parseLinkElement(element: Element, now: number): LinkPacket | null {
  const { attrs } = element
  const action = element.name === 'link' ? oneOf(LINK_ACTIONS, attrs.action) : undefined
  const kind = oneOf(LINK_KINDS, attrs.kind)
  const sid = (attrs.sid ?? '').trim()
  const id = normalizeDeviceNumber(attrs.id ?? '')
  const ts = Number(attrs.ts)
  if (!action || !kind || !id || !/^[A-Za-z0-9]{6,40}$/.test(sid)) return null
  if (!Number.isFinite(ts) || Math.abs(ts - now) > LINK_CLOCK_WINDOW_MS) return null
  const encoded = (element.getChildText('body') ?? '').trim()
  if (!encoded) return BODYLESS_ACTIONS.includes(action) ? { action, sid, id, kind, ts, body: '' } : null
  const body = decodeLinkBody(encoded)
  return body === null ? null : { action, sid, id, kind, ts, body }
}
