import { type IceCredentials, transportCandidates } from '@/calls/sdp/candidates'
import { type SdpDirection, directionReceives, directionSends, isSdpDirection } from '@/calls/sdp/directions'
import { contentTransport, jingleTransports } from '@/calls/sdp/jingleToSdp'
import { sdpToJingleContents } from '@/calls/sdp/sdpToJingle'
import { NS } from '@/core/namespaces'
import { type Element, xml } from '@/xmpp/client/createXmppClient'

/*
 * New addresses for a session whose media stay as they are. Only credentials and candidates travel; each side rebuilds
 * the other's description from the one in force.
 */

/** Our part of the exchange. */
export const restartTransportContents = (sdp: string): Element[] =>
  sdpToJingleContents(sdp, 'initiator').contents.flatMap((content) => {
    const transport = contentTransport(content)
    if (!transport) return []
    const { ufrag = '', pwd = '' } = transport.attrs
    return xml(
      'content',
      { creator: 'initiator', name: content.attrs.name ?? '' },
      xml('transport', { xmlns: NS.JINGLE_ICE_UDP, ufrag, pwd }, ...transportCandidates(transport)),
    )
  })

/** Credentials that the other side never had before; none for mere addresses. */
export function iceRestartCredentials(jingle: Element, known: readonly string[]): IceCredentials | null {
  if (known.length === 0) return null
  const found = jingleTransports(jingle).find(({ ufrag, pwd }) => ufrag && pwd && !known.includes(ufrag))
  return found ? { ufrag: found.ufrag, pwd: found.pwd } : null
}

const linesOf = (sdp: string) => sdp.split(/\r?\n/).filter(Boolean)

interface Section {
  payloads: string[]
  /** Undefined: the section says nothing about header extensions. */
  extensions?: string[]
  direction: SdpDirection
}

function sectionsOf(sdp: string): Section[] {
  const sections: Section[] = []
  for (const line of linesOf(sdp)) {
    if (line.startsWith('m=')) sections.push({ payloads: line.split(' ').slice(3), direction: 'sendrecv' })
    const section = sections.at(-1)
    if (!section) continue
    const attribute = line.slice(2)
    if (line.startsWith('a=extmap:')) (section.extensions ??= []).push(line.split(' ')[1] ?? '')
    else if (isSdpDirection(attribute)) section.direction = attribute
  }
  return sections
}

const allowsExtension = (section: Section | undefined, uri: string) => section?.extensions?.includes(uri) ?? true

/** What the member still sends and receives, given what we offer now. */
function agreedDirection(theirs: SdpDirection, ours: SdpDirection): SdpDirection {
  const sends = directionSends(theirs) && directionReceives(ours)
  const receives = directionReceives(theirs) && directionSends(ours)
  if (sends) return receives ? 'sendrecv' : 'sendonly'
  return receives ? 'recvonly' : 'inactive'
}

function answerSetup(theirs: string, ours: string): string {
  if (theirs === 'active' || theirs === 'passive') return theirs
  return ours === 'passive' ? 'active' : 'passive'
}

/**
 * The member's description with new credentials and without addresses. `restartOffer`: ours, which an answer may not
 * exceed.
 */
export function restartRemoteSdp(
  remote: string,
  local: string,
  { ufrag, pwd }: IceCredentials,
  type: 'offer' | 'answer',
  restartOffer = '',
): string {
  const isAnswer = type === 'answer'
  const [theirs, ours, offered] = [remote, local, restartOffer].map(sectionsOf) as [Section[], Section[], Section[]]
  const ourSetup = /^a=setup:(\S+)/m.exec(local)?.[1] ?? ''
  const narrows = isAnswer && restartOffer !== ''
  let at = -1
  let payloads: string[] = []

  const rewrite = (line: string): string | null => {
    if (line.startsWith('m=')) {
      at++
      const stillThere = (payload: string) =>
        (ours[at]?.payloads.includes(payload) ?? true) && (offered[at]?.payloads.includes(payload) ?? true)
      payloads = narrows ? theirs[at]!.payloads.filter(stillThere) : []
      return payloads.length > 0 ? [...line.split(' ').slice(0, 3), ...payloads].join(' ') : line
    }
    const [name, value = ''] = line.split(/:(.*)/s)
    if (name === 'a=candidate' || name === 'a=end-of-candidates') return null
    if (name === 'a=ice-ufrag') return `a=ice-ufrag:${ufrag}`
    if (name === 'a=ice-pwd') return `a=ice-pwd:${pwd}`
    if (name === 'a=setup') return `a=setup:${isAnswer ? answerSetup(value, ourSetup) : 'actpass'}`
    const [first = '', second = ''] = value.split(' ')
    if (['a=rtpmap', 'a=fmtp', 'a=rtcp-fb'].includes(name!))
      return payloads.length === 0 || first === '*' || payloads.includes(first) ? line : null
    if (name === 'a=extmap' && narrows && at >= 0)
      return allowsExtension(ours[at], second) && allowsExtension(offered[at], second) ? line : null
    const direction = line.slice(2)
    if (isAnswer && at >= 0 && line.startsWith('a=') && isSdpDirection(direction))
      return `a=${agreedDirection(direction, offered[at]?.direction ?? 'sendrecv')}`
    return line
  }

  const lineBreak = remote.includes('\r\n') ? '\r\n' : '\n'
  const lines = linesOf(remote).flatMap((line) => rewrite(line) ?? [])
  return lines.join(lineBreak) + lineBreak
}
