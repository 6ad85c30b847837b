import { xml, type Element } from '@xmpp/client-core'
import { checkedLine } from '@/calls/sdp/mediaParameters'
import { childElements } from '@/core/elements'
import { NS } from '@/core/namespaces'

/** The attributes of a Jingle candidate. */
export interface CandidateAttributes {
  foundation: string
  component: string
  protocol: string
  priority: string
  ip: string
  port: string
  type: string
  network: string
  generation: string
  id: string
  relAddr?: string
  relPort?: string
  tcptype?: string
}

const CANDIDATE = /^candidate:(\S+)\s+(\d+)\s+(\S+)\s+(\d+)\s+(\S+)\s+(\d+)\s+typ\s+(\S+)(.*)$/i

const bareCandidate = (text: string) => text.trim().replace(/^a=/, '')

export function parseCandidateLine(text: string): CandidateAttributes | null {
  const found = CANDIDATE.exec(text.trim())
  if (!found) return null
  const [foundation, component, protocol, priority, ip, port, type, rest] = found.slice(1) as [
    ...[string, string, string, string, string, string, string, string],
  ]
  const relAddr = /\sraddr\s+(\S+)/i.exec(rest)?.[1]
  const relPort = /\srport\s+(\d+)/i.exec(rest)?.[1]
  const tcptype = /\stcptype\s+(\S+)/i.exec(rest)?.[1]
  return {
    foundation,
    component,
    protocol: protocol.toLowerCase(),
    priority,
    ip,
    port,
    type,
    network: '0',
    generation: '0',
    id: foundation + component + port,
    ...(relAddr && { relAddr }),
    ...(relPort && { relPort }),
    ...(tcptype && { tcptype }),
  }
}

/** Without the generation, which only whole descriptions carry. */
export function candidateLine(attributes: Record<string, string | undefined>): string {
  const { foundation, component, protocol, priority, ip, port, type, relAddr, tcptype } = attributes
  const relPort = attributes.relPort ?? attributes.rport
  const words = [`candidate:${foundation}`, component, protocol, priority, ip, port, 'typ', type]
  if (relAddr) words.push('raddr', relAddr)
  if (relPort) words.push('rport', relPort)
  if (tcptype) words.push('tcptype', tcptype)
  return checkedLine(words.join(' '))
}

export const candidateElement = (attributes: CandidateAttributes): Element => xml('candidate', { ...attributes })

/** Of a content that holds an ICE-UDP transport. */
export const transportCandidates = (transport: Element | undefined): Element[] =>
  childElements(transport).filter(({ name }) => name === 'candidate')

export interface IceCredentials {
  ufrag: string
  pwd: string
}

/** The content of a transport-info with one candidate of ours; null when the text holds none. */
export function candidateTransportInfo(
  name: string,
  { candidate }: { candidate?: string | null },
  { ufrag, pwd }: IceCredentials,
  creator = 'initiator',
): Element | null {
  const text = bareCandidate(candidate ?? '')
  const attributes = text && parseCandidateLine(text.startsWith('candidate:') ? text : `candidate:${text}`)
  if (!attributes) return null
  const transport = xml('transport', { xmlns: NS.JINGLE_ICE_UDP, ufrag, pwd }, candidateElement(attributes))
  return xml('content', { creator, name, senders: 'both' }, transport)
}

/** Component, protocol and address tell candidates apart; their ids and priorities change at each restart. */
function candidateKey(
  component: string | undefined,
  protocol: string | undefined,
  address: string | undefined,
  port: string | undefined,
): string | null {
  if (!address || !port) return null
  const part = { rtp: '1', rtcp: '2' }[(component ?? '').toLowerCase()] ?? (component || '1')
  return `${part}/${(protocol || 'udp').toLowerCase()}/${address.toLowerCase()}:${port}`
}

export function sdpCandidateKey(line: string): string | null {
  const found = parseCandidateLine(bareCandidate(line))
  return found && candidateKey(found.component, found.protocol, found.ip, found.port)
}

const isKey = (key: string | null): key is string => key !== null

export const sdpCandidateKeys = (sdp: string): string[] =>
  sdp
    .split(/\r?\n/)
    .filter((line) => line.startsWith('a=candidate:'))
    .map(sdpCandidateKey)
    .filter(isKey)

export const jingleCandidateKeys = (jingle: Element): string[] =>
  jingle
    .getChildren('content')
    .flatMap((content) => transportCandidates(content.getChild('transport', NS.JINGLE_ICE_UDP)))
    .map(({ attrs }) => candidateKey(attrs.component, attrs.protocol, attrs.ip, attrs.port))
    .filter(isKey)

export const countJingleCandidates = (jingle: Element): number =>
  jingle
    .getChildren('content')
    .reduce((sum, content) => sum + transportCandidates(content.getChild('transport', NS.JINGLE_ICE_UDP)).length, 0)
