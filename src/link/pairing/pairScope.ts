import { bareJid, jidResource } from '@/core/jid'
import { isLinkDeviceNumber } from '@/link/device/deviceNumber'

const BARE_JID = /^[^\s\p{Cc}"&'/:<>@]+@[a-z0-9-]+(\.[a-z0-9-]+)*$/u
const MAX_BARE_LENGTH = 384
const MAX_FULL_LENGTH = 640

/** Scopes and signatures are made of it, so it must be in its one form already. */
const isLinkBareJid = (jid: string): boolean =>
  jid.length <= MAX_BARE_LENGTH && jid === bareJid(jid) && BARE_JID.test(jid)

export function isLinkAddress(address: string, needsResource = false): boolean {
  const slash = address.indexOf('/')
  if (slash < 0) return !needsResource && isLinkBareJid(address)
  const resource = jidResource(address)
  return (
    address.length <= MAX_FULL_LENGTH &&
    isLinkBareJid(address.slice(0, slash)) &&
    resource !== '' &&
    !/\p{Cc}/u.test(resource)
  )
}

/** What the keys of all pairs of one device of ours begin with. */
export const linkScopePrefix = (own: string, number: string): string | null =>
  isLinkBareJid(own) && isLinkDeviceNumber(number) ? `${own}\n${number}\n` : null

/** The key of this device's pair with the contact; null where there can't be one. */
export function linkPairScope(own: string, number: string, peer: string): string | null {
  const prefix = linkScopePrefix(own, number)
  return prefix && isLinkBareJid(peer) && peer !== own ? prefix + peer : null
}
