import { discoverIceServers } from '@/calls/ice/discoverIceServers'
import { iceCacheStamp, isIceCacheFresh } from '@/calls/ice/iceCache'
import { buildIceServers, mergeIceServers } from '@/calls/ice/iceServers'
import { appConfig } from '@/core/config'
import { captureSession, type SameConnection } from '@/xmpp/client/captureSession'
import { getDomain } from '@/xmpp/client/sessionRuntime'

interface Servers {
  sameConnection: SameConnection
  list: readonly RTCIceServer[]
  fetchedAt: number
}

let known: Servers | undefined
let pending: { sameConnection: SameConnection; done: Promise<void> } | undefined

export const screenServers = (): readonly RTCIceServer[] => known?.list ?? []

/** Every link uses the same servers: they are asked for once an hour. */
export function ensureScreenServers(): Promise<void> {
  const { client, sameConnection } = captureSession()
  if (!client) return Promise.reject(new Error('Нет связи с сервером'))
  if (known?.sameConnection() && known.list.length > 0 && isIceCacheFresh(known.fetchedAt, Date.now()))
    return Promise.resolve()
  if (pending?.sameConnection()) return pending.done
  const fetch = async () => {
    const found = await discoverIceServers(client, getDomain() ?? appConfig.domain).catch((): RTCIceServer[] => [])
    const list = mergeIceServers(found, buildIceServers())
    if (sameConnection()) known = { sameConnection, list, fetchedAt: iceCacheStamp(found.length, Date.now()) }
  }
  const mine = { sameConnection, done: fetch().finally(() => pending === mine && (pending = undefined)) }
  pending = mine
  return mine.done
}
