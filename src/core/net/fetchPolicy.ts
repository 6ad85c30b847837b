/** Which addresses that came from outside may be fetched: plain web addresses of public hosts. */

/** No fetched body may be larger. */
export const MAX_FETCH_BYTES = 256 * 1024 * 1024

const FETCH_REDIRECT_LIMIT = 5
export const maxFetchRedirects = (): number => FETCH_REDIRECT_LIMIT

/** An address in dotted form as one unsigned number; null for any other text. */
function parseIpv4(host: string): number | null {
  const parts = host.split('.')
  if (parts.length !== 4 || !parts.every((part) => /^\d{1,3}$/.test(part) && Number(part) <= 255)) return null
  return parts.reduce((address, part) => address * 256 + Number(part), 0)
}

function isPrivateIpv4(address: number): boolean {
  const first = Math.floor(address / 2 ** 24)
  const second = Math.floor(address / 2 ** 16) % 256
  if (first === 0 || first === 10 || first === 127 || first >= 224) return true
  if (first === 172) return second >= 16 && second <= 31
  return (first === 169 && second === 254) || (first === 192 && second === 168)
}

/** The address inside "::ffff:", written dotted or, as URLs have it, as two hexadecimal groups. */
function mappedIpv4(text: string): number | null {
  const groups = /^([0-9a-f]{1,4}):([0-9a-f]{1,4})$/.exec(text)
  return groups ? parseInt(groups[1]!, 16) * 2 ** 16 + parseInt(groups[2]!, 16) : parseIpv4(text)
}

export function isPrivateIpv6(host: string): boolean {
  const address = host.toLowerCase()
  if (address === '::' || address === '::1') return true
  if (address.startsWith('::ffff:')) {
    const inner = mappedIpv4(address.slice('::ffff:'.length))
    return inner === null || isPrivateIpv4(inner)
  }
  return /^(?:fe[89ab]|f[cd])/.test(address)
}

/** Judges literal addresses only; names aren't looked up. */
function isPrivateHost(host: string): boolean {
  const address = parseIpv4(host)
  if (address !== null) return isPrivateIpv4(address)
  return host.includes(':') && isPrivateIpv6(host)
}

export function isAllowedFetchUrl(text: string): boolean {
  if (!URL.canParse(text)) return false
  const { protocol, username, password, hostname } = new URL(text)
  if ((protocol !== 'https:' && protocol !== 'http:') || username || password) return false
  const host = hostname
    .replace(/^\[|\]$/g, '')
    .toLowerCase()
    .replace(/\.$/, '')
  if (!host || host === 'localhost' || host.endsWith('.localhost') || host.endsWith('.local')) return false
  return !isPrivateHost(host)
}

/** What a fetcher that follows redirects itself does after a response: stop with it, give up, or fetch the answer. */
export function redirectDecision(currentUrl: string, status: number, location?: string | null): string {
  if (status < 300 || status > 399) return 'done'
  const target = location?.trim()
  if (!target || !URL.canParse(target, currentUrl)) return 'deny'
  const next = new URL(target, currentUrl).href
  return isAllowedFetchUrl(next) ? next : 'deny'
}
