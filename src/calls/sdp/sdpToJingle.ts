/*
 * XEP-0167: Jingle RTP Sessions, with
 * XEP-0176: ICE-UDP Transport, XEP-0293: RTP Feedback, XEP-0294: RTP Header Extensions, XEP-0320: DTLS-SRTP,
 * XEP-0338: Grouping
 */

import { xml, type Element } from '@xmpp/client-core'
import { candidateElement } from '@/calls/sdp/candidates'
import { type JingleRole, sendersFromDirection, type Senders } from '@/calls/sdp/directions'
import { isExtmapAttributeText, isExtmapId, isSdpToken, refuseParameters } from '@/calls/sdp/mediaParameters'
import { readSdp, type SdpSection, type SdpSession } from '@/calls/sdp/readSdp'
import { NS } from '@/core/namespaces'

interface JingleContents {
  contents: Element[]
  /** Undefined for a description without sections. */
  group?: Element
}

/** What a mid is called in the session, and which side added it. */
export interface ContentRef {
  name: string
  creator: JingleRole
}

export const defaultContentRef = (mid: string): ContentRef => ({ name: mid, creator: 'initiator' })

export const bundleGroup = (mids: string[]): Element =>
  xml('group', { xmlns: NS.JINGLE_GROUPING, semantics: 'BUNDLE' }, ...mids.map((name) => xml('content', { name })))

/** A rejected section would come back as a live one without codecs, and the peer could apply none of the answer. */
const takesPart = ({ media, rejected }: SdpSection) => !rejected && (media === 'audio' || media === 'video')

/** A name and a value around the first "=". */
function parameter(text: string): Element {
  const end = text.indexOf('=')
  const [name, value] = end < 0 ? [text, ''] : [text.slice(0, end).trim(), text.slice(end + 1).trim()]
  return xml('parameter', { name, value })
}

function payloadType({ formats, feedback }: SdpSection, codec: SdpSection['codecs'][number]): Element {
  const { id, name, clockrate, channels } = codec
  const parameters = formats
    .filter((format) => format.id === id)
    .flatMap(({ text }) => text.split(';'))
    .filter((pair) => pair.trim().indexOf('=') > 0)
  return xml(
    'payload-type',
    { id, name: name || 'unknown', clockrate: clockrate || '0', ...(Number(channels) > 1 && { channels }) },
    ...parameters.map(parameter),
    ...feedback
      .filter((entry) => entry.id === id || entry.id === '*')
      .map(({ type, subtype }) => xml('rtcp-fb', { xmlns: NS.JINGLE_RTP_RTCP_FB, type, ...(subtype && { subtype }) })),
  )
}

function headerExtensions(session: SdpSession, section: SdpSection, role: JingleRole): Element[] {
  const { extmaps } = section.extmaps.length > 0 ? section : session
  return extmaps
    .filter(({ encrypted }) => !encrypted)
    .map(({ id, uri, direction, attributes }) => {
      if (!isExtmapId(id) || !isSdpToken(uri) || !isExtmapAttributeText(attributes)) refuseParameters()
      return xml(
        'rtp-hdrext',
        { xmlns: NS.JINGLE_RTP_HDREXT, id, uri, senders: sendersFromDirection(direction, role) },
        ...attributes.split(/\s+/).filter(Boolean).map(parameter),
      )
    })
}

const description = (session: SdpSession, section: SdpSection, role: JingleRole): Element =>
  xml(
    'description',
    { xmlns: NS.JINGLE_RTP, media: section.media },
    ...section.codecs.map((codec) => payloadType(section, codec)),
    section.rtcpMux && xml('rtcp-mux'),
    ...headerExtensions(session, section, role),
    (section.extmapAllowMixed || session.extmapAllowMixed) &&
      xml('extmap-allow-mixed', { xmlns: NS.JINGLE_RTP_HDREXT }),
  )

function transport(
  session: SdpSession,
  section: SdpSection,
  setup: string | undefined,
  withCandidates: boolean,
): Element {
  const ufrag = section.ufrag || session.ufrag
  const pwd = section.pwd || session.pwd
  const fingerprint = section.fingerprint ?? session.fingerprint
  return xml(
    'transport',
    { xmlns: NS.JINGLE_ICE_UDP, ...(ufrag && { ufrag }), ...(pwd && { pwd }) },
    fingerprint &&
      xml(
        'fingerprint',
        { xmlns: NS.JINGLE_DTLS, hash: fingerprint.hash, setup: setup ?? ownSetup(session, section) },
        fingerprint.value,
      ),
    ...(withCandidates ? section.candidates.map(candidateElement) : []),
  )
}

const ownSetup = (session: SdpSession, section: SdpSection) => section.setup ?? session.setup ?? 'actpass'

/** @param role of the party whose SDP it is */
export function sdpToJingleContents(sdp: string, role: JingleRole, withCandidates = true): JingleContents {
  const session = readSdp(sdp)
  const contents = session.sections.filter(takesPart).map((section) => {
    const setup = ownSetup(session, section)
    const announced = role === 'initiator' && setup === 'active' ? 'actpass' : setup
    const senders = sendersFromDirection(section.direction ?? session.direction, role)
    return xml(
      'content',
      { creator: 'initiator', name: section.mid, senders },
      description(session, section, role),
      transport(session, section, announced, withCandidates),
    )
  })
  const mids = session.sections.map(({ mid }) => mid)
  return { contents, ...(mids.length > 0 && { group: bundleGroup(mids) }) }
}

interface TransportOptions {
  /** The DTLS role to announce, where it isn't each section's own. */
  setup?: string
  withCandidates?: boolean
  contentRef?: (mid: string) => ContentRef
}

/** Contents that hold nothing but their transports. */
export function sdpToTransportContents(
  sdp: string,
  { setup, withCandidates = true, contentRef = defaultContentRef }: TransportOptions = {},
): Element[] {
  const session = readSdp(sdp)
  return session.sections.filter(takesPart).map((section) => {
    const { name, creator } = contentRef(section.mid)
    return xml('content', { creator, name }, transport(session, section, setup, withCandidates))
  })
}

interface ContentOptions {
  creator: JingleRole
  senders?: Senders
  setup?: string
}

/** The chosen contents of a description, without candidates. */
export function contentsForMids(
  sdp: string,
  role: JingleRole,
  mids: string[],
  { creator, senders, setup }: ContentOptions,
): Element[] {
  const contents = sdpToJingleContents(sdp, role, false).contents.filter(({ attrs }) => mids.includes(attrs.name!))
  for (const content of contents) {
    content.attrs.creator = creator
    if (senders) content.attrs.senders = senders
    const fingerprint = content.getChild('transport')?.getChild('fingerprint')
    if (setup && fingerprint) fingerprint.attrs.setup = setup
  }
  return contents
}
