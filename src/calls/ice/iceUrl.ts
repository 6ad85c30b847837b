export type IceServerKind = 'stun' | 'turn'
export type IceTransport = 'udp' | 'tcp' | 'tls' | 'unknown'

interface IceUrlClass {
  server: IceServerKind
  transport: IceTransport
}

const ICE_URL = /^(stuns?|turns?):(?:[a-z\d.-]+|\[[a-f\d:.]+\])(?::(\d{1,5}))?(?:\?transport=(udp|tcp))?$/i

/** Null for an address that no browser reads: one of them in a list, and no connection can be made at all. */
export function classifyIceUrl(url: unknown): IceUrlClass | null {
  const found = typeof url === 'string' && url.length <= 2048 && ICE_URL.exec(url)
  if (!found) return null
  const scheme = found[1]!.toLowerCase()
  const parameter = found[3]?.toLowerCase()
  const port = Number(found[2] ?? 1)
  if (port < 1 || port > 65_535) return null
  if (scheme === 'stun' || scheme === 'stuns')
    return parameter ? null : { server: 'stun', transport: scheme === 'stuns' ? 'tls' : 'udp' }
  if (scheme === 'turn') return { server: 'turn', transport: parameter === 'tcp' ? 'tcp' : 'udp' }
  return { server: 'turn', transport: parameter === 'udp' ? 'unknown' : 'tls' }
}
