import { appConfig } from '@/core/config'
import { PUBLIC_STUN_HOSTS } from '@/core/deployment'
import { classifyIceUrl } from '@/calls/ice/iceUrl'

interface RelayLogin {
  username: string
  credential: string
}

/** The servers that the program knows by itself. */
export function buildIceServers(login?: RelayLogin): RTCIceServer[] {
  const servers: RTCIceServer[] = PUBLIC_STUN_HOSTS.map((host) => ({ urls: `stun:${host}:19302` }))
  const { host, port, turnsPort } = appConfig.turn
  if (!host || !login?.username || !login.credential) return servers
  const { username, credential } = login
  const plain = ['udp', 'tcp'].map((transport) => `turn:${host}:${port}?transport=${transport}`)
  return [
    ...servers,
    { urls: plain, username, credential },
    { urls: `turns:${host}:${turnsPort}?transport=tcp`, username, credential },
  ]
}

export const iceServerUrls = ({ urls }: RTCIceServer): string[] =>
  (Array.isArray(urls) ? urls : [urls]).filter((url) => typeof url === 'string' && url !== '')

const oneOrMore = (urls: string[]) => (urls.length === 1 ? urls[0]! : urls)

/** Never empty, and without anything that would keep a browser from making a connection. */
export function sanitizeIceServers(servers: readonly RTCIceServer[]): RTCIceServer[] {
  const clean = servers.flatMap((server) => {
    const urls = iceServerUrls(server).filter(classifyIceUrl)
    const stun = urls.filter((url) => /^stuns?:/i.test(url))
    const turn = urls.filter((url) => /^turns?:/i.test(url))
    const username = server.username?.trim()
    const credential = server.credential?.trim()
    const kept: RTCIceServer[] = stun.length > 0 ? [{ urls: oneOrMore(stun) }] : []
    if (turn.length > 0 && username && credential) kept.push({ urls: oneOrMore(turn), username, credential })
    else if (turn.length > 0) console.warn('[ice] skip turn/turns without username+credential:', turn)
    return kept
  })
  return clean.length > 0 ? clean : buildIceServers()
}

export const mergeIceServers = (...lists: (readonly RTCIceServer[])[]): RTCIceServer[] =>
  sanitizeIceServers(lists.flat())

export const hasTurn = (servers: readonly RTCIceServer[]): boolean =>
  servers.flatMap(iceServerUrls).some((url) => url.startsWith('turn'))
