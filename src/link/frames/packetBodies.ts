import { parseJson, recordOf } from '@/core/json'
import type { LinkPacket } from '@/link/frames/packet'
import { isLinkNumber } from '@/link/storedForms'

/** Longer ones are no records: nothing that we read as one needs more. */
const MAX_JSON_BODY = 400

const HEX_32 = /^[0-9a-f]{32}$/
const HEX_64 = /^[0-9a-f]{64}$/

type Fields = Record<string, unknown>
type WithBody = Pick<LinkPacket, 'body'>

/** The fields of a body; none for what isn't a short record. */
const parseLinkBody = ({ body }: WithBody): Fields => (body.length > MAX_JSON_BODY ? {} : recordOf(parseJson(body)))

const matches = (value: unknown, pattern: RegExp): value is string => typeof value === 'string' && pattern.test(value)

/** The device that is asked for. */
export function linkBodyWant(packet: WithBody): string | null {
  const { want } = parseLinkBody(packet)
  return isLinkNumber(want) ? want : null
}

/** Whether a computer is looked for, by its number or any. */
export function linkBodyFindsWindows(packet: WithBody): boolean {
  const { kind, want } = parseLinkBody(packet)
  return kind === 'windows' && (want === undefined || isLinkNumber(want))
}

/** A card: the device takes a password. A request: it brings one. */
export const linkBodyOpen = (packet: WithBody): boolean => parseLinkBody(packet).open === true

export type TrustedMode = 'view' | 'control'

export function linkBodyMode(packet: WithBody): TrustedMode | null {
  const { mode } = parseLinkBody(packet)
  return mode === 'view' || mode === 'control' ? mode : null
}

/** How the password's hash was made, and what is to be signed with it. */
interface PasswordChallenge {
  iter: number
  salt: string
  nonce: string
}

/** More iterations would only keep this device busy. */
const MAX_ITERATIONS = 2_000_000

export function linkBodyChallenge(packet: WithBody): PasswordChallenge | null {
  const { iter, salt, nonce } = parseLinkBody(packet)
  const usable = Number.isInteger(iter) && Number(iter) >= 10_000 && Number(iter) <= MAX_ITERATIONS
  return usable && matches(salt, HEX_32) && matches(nonce, HEX_32) ? { iter: Number(iter), salt, nonce } : null
}

export function linkBodyProof(packet: WithBody): string | null {
  const { mac } = parseLinkBody(packet)
  return matches(mac, HEX_64) ? mac : null
}

const DENY_REASONS = ['pin', 'closed', 'nopin', 'wait', 'declined', 'trusted', 'busy'] as const
export type DenyReason = (typeof DENY_REASONS)[number]

export const linkBodyDenyReason = (packet: WithBody): DenyReason | '' => {
  const { why } = parseLinkBody(packet)
  return DENY_REASONS.find((reason) => reason === why) ?? ''
}
