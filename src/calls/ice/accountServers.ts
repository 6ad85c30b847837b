import { appConfig } from '@/core/config'
import { discoverIceServers } from '@/calls/ice/discoverIceServers'
import { buildIceServers, mergeIceServers } from '@/calls/ice/iceServers'
import { getDomain, getXmpp } from '@/xmpp/client/sessionRuntime'

/** What the account's domain announces, and what the program knows by itself. Never rejects, and is never empty. */
export async function accountIceServers(): Promise<RTCIceServer[]> {
  const client = getXmpp()
  const announced = client ? await discoverIceServers(client, getDomain() ?? appConfig.domain) : []
  return mergeIceServers(announced, buildIceServers())
}
