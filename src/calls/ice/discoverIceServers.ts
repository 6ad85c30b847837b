/* XEP-0215: External Service Discovery */

import type { Element } from '@xmpp/client-core'
import { iceServerUrls, sanitizeIceServers } from '@/calls/ice/iceServers'
import { isLegacyIceHost } from '@/core/config'
import { childElements, elText } from '@/core/elements'
import { makeId } from '@/core/ids'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { xml, type XmppClient } from '@/xmpp/client/createXmppClient'

const isBareIpv6 = (host: string) => host.includes(':') && !host.startsWith('[')

function readService(service: Element, domain: string): RTCIceServer | null {
  const { attrs } = service
  const type = attrs.type?.toLowerCase() ?? ''
  const { host } = attrs
  if (!host || isLegacyIceHost(domain, host)) return null
  const secure = type.startsWith('turns') || type === 'stuns'
  const port = attrs.port || (secure ? '5349' : '3478')
  const address = `${type}:${isBareIpv6(host) ? `[${host}]` : host}:${port}`
  if (type === 'stun' || type === 'stuns') return { urls: address }
  if (type !== 'turn' && type !== 'turns') return null

  const username = attrs.username || elText(service.getChild('username'))
  const credential = attrs.password || elText(service.getChild('password'))
  if (!username || !credential) {
    log.warn('disco', '[disco] turn service without credentials, skip', { host, port })
    return null
  }
  return { urls: `${address}?transport=${attrs.transport?.toLowerCase() || 'udp'}`, username, credential }
}

/** The STUN and TURN servers that a domain announces; none when it doesn't answer. Never rejects. */
export async function discoverIceServers(client: XmppClient, domain: string): Promise<RTCIceServer[]> {
  try {
    const request = xml('iq', { type: 'get', to: domain, id: makeId('disco') }, xml('services', { xmlns: NS.EXTDISCO }))
    const answer = await client.iqCaller.request(request)
    const services = answer.getChild('services', NS.EXTDISCO) ?? answer.getChild('services')
    const announced = childElements(services)
      .filter(({ name }) => name === 'service')
      .flatMap((service) => readService(service, domain) ?? [])
    const servers = sanitizeIceServers(announced)
    const told = servers.map((server) => ({ urls: iceServerUrls(server), login: Boolean(server.credential) }))
    log.info('disco', '[disco] ICE servers:', told)
    return servers
  } catch (error) {
    log.warn('disco', '[disco] external services failed', error)
    return []
  }
}
