import { discoverIceServers } from '@/calls/ice/discoverIceServers'
import { iceCacheStamp, isIceCacheFresh } from '@/calls/ice/iceCache'
import { buildIceServers, mergeIceServers } from '@/calls/ice/iceServers'
import { appConfig } from '@/core/config'
import { captureSession } from '@/xmpp/client/captureSession'
import { getDomain } from '@/xmpp/client/sessionRuntime'

interface Servers {
  isCurrent: () => boolean
  list: readonly RTCIceServer[]
  fetchedAt: number
}

let known: Servers | undefined
let pending: { isCurrent: () => boolean; done: Promise<void> } | undefined

export const screenServers = (): readonly RTCIceServer[] => known?.list ?? []

/** Every link uses the same servers: they are asked for once an hour. */
export function ensureScreenServers(): Promise<void> {
  const { client, isCurrent } = captureSession()
  if (!client) return Promise.reject(new Error('Нет связи с сервером'))
  if (known?.isCurrent() && known.list.length > 0 && isIceCacheFresh(known.fetchedAt, Date.now()))
    return Promise.resolve()
  if (pending?.isCurrent()) return pending.done
  const fetch = async () => {
    const found = await discoverIceServers(client, getDomain() ?? appConfig.domain).catch((): RTCIceServer[] => [])
    const list = mergeIceServers(found, buildIceServers())
    if (isCurrent()) known = { isCurrent, list, fetchedAt: iceCacheStamp(found.length, Date.now()) }
  }
  const mine = { isCurrent, done: fetch().finally(() => pending === mine && (pending = undefined)) }
  pending = mine
  return mine.done
}
