import { SUPPORT_CHAT_URL, VPN_SITE_URL } from '@/core/deployment'

/** The programme's own site, where everything about it can be managed. */
export const PARTNER_CABINET_URL = new URL('/partner/', VPN_SITE_URL).href

const withWww = (host: string) => [host, `www.${host.replace(/^www\./, '')}`]
const HOSTS = [...withWww(new URL(VPN_SITE_URL).hostname), new URL(SUPPORT_CHAT_URL).hostname]

/** A link of the programme in its normal form; nothing for whatever leads elsewhere. */
export function safePartnerLink(value: unknown): string | null {
  if (typeof value !== 'string' || value.length > 2048 || !/^https:\/\/[^/]/i.test(value)) return null
  if (/[\p{Cc} \\]|%(?:[01][\da-f]|7f)/iu.test(value) || !URL.canParse(value)) return null
  const url = new URL(value)
  const isPlain = url.protocol === 'https:' && !url.username && !url.password && !url.port
  return isPlain && HOSTS.includes(url.hostname) ? url.href : null
}
