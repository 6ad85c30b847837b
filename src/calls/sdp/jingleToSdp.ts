import type { Element } from '@xmpp/client-core'
import { candidateLine, type IceCredentials, transportCandidates } from '@/calls/sdp/candidates'
import {
  directionFromSenders,
  intersectDirection,
  isSdpDirection,
  isSenders,
  type JingleRole,
  type SdpDirection,
} from '@/calls/sdp/directions'
import { checkedLine, isExtmapId, isSdpToken, refuseParameters } from '@/calls/sdp/mediaParameters'
import { type Extmap, readSdp } from '@/calls/sdp/readSdp'
import { joinSdp, rejectedSection } from '@/calls/sdp/sdpLines'
import { elText } from '@/core/elements'
import { NS } from '@/core/namespaces'

type DescriptionKind = 'offer' | 'answer'

interface SectionOptions {
  /** By default the content's name. */
  mid?: string
  /** Whose content it is: by default the initiator's in an offer and the responder's in an answer. */
  role?: JingleRole
  /** Of the offer that this answers. */
  offeredDirection?: SdpDirection
  /** Of the offer that this answers; others are left out. */
  offeredExtmaps?: Extmap[]
  allowMixedExtmaps?: boolean
}

interface SdpMediaSection {
  name: string
  media: string
  lines: string[]
}

export const contentDescription = (content: Element): Element | undefined =>
  content.getChild('description', NS.JINGLE_RTP)
export const contentTransport = (content: Element): Element | undefined =>
  content.getChild('transport', NS.JINGLE_ICE_UDP)
export const contentMedia = (content: Element): string => contentDescription(content)?.attrs.media || 'audio'

function extmapLines(description: Element, role: JingleRole, offered: Extmap[] | undefined): string[] {
  const seen = new Set<string>()
  return description.getChildren('rtp-hdrext', NS.JINGLE_RTP_HDREXT).flatMap((extension) => {
    const { id = '', uri = '', senders } = extension.attrs
    const known = senders === undefined || isSenders(senders)
    if (!isExtmapId(id) || !isSdpToken(uri) || !known || seen.has(id)) refuseParameters()
    seen.add(id)
    const parameters = extension.getChildren('parameter').map(({ attrs: { name = '', value = '' } }) => {
      if (!isSdpToken(name) || name.includes('=')) refuseParameters()
      return value ? `${name}=${value}` : name
    })

    let direction = directionFromSenders(senders, role)
    if (offered) {
      const extmap = offered.find((entry) => entry.id === id && entry.uri === uri && !entry.encrypted)
      if (!extmap) return []
      direction = intersectDirection(direction, isSdpDirection(extmap.direction) ? extmap.direction : 'sendrecv')
    }
    const idPart = direction === 'sendrecv' ? id : `${id}/${direction}`
    return [`a=extmap:${[idPart, uri, ...parameters].join(' ')}`]
  })
}

function codecLines(payload: Element): string[] {
  const { id = '', name, clockrate, channels } = payload.attrs
  const suffix = channels && channels !== '1' ? `/${channels}` : ''
  const parameters = payload.getChildren('parameter').map(({ attrs }) => `${attrs.name}=${attrs.value ?? ''}`)
  return [
    `a=rtpmap:${id} ${name || 'unknown'}/${clockrate || '8000'}${suffix}`,
    ...(parameters.length > 0 ? [`a=fmtp:${id} ${parameters.join(';')}`] : []),
    ...payload
      .getChildren('rtcp-fb', NS.JINGLE_RTP_RTCP_FB)
      .map(({ attrs: { type = '', subtype } }) => `a=rtcp-fb:${id} ${type}${subtype ? ` ${subtype}` : ''}`),
  ]
}

function transportLines(transport: Element, kind: DescriptionKind): string[] {
  const { ufrag, pwd } = transport.attrs
  const fingerprint = transport.getChild('fingerprint', NS.JINGLE_DTLS)
  const lines = []
  if (ufrag) lines.push(`a=ice-ufrag:${ufrag}`)
  if (pwd) lines.push(`a=ice-pwd:${pwd}`)
  lines.push('a=ice-options:trickle')
  if (fingerprint) {
    lines.push(`a=fingerprint:${fingerprint.attrs.hash || 'sha-256'} ${elText(fingerprint)}`)
    lines.push(`a=setup:${fingerprint.attrs.setup || (kind === 'offer' ? 'actpass' : 'active')}`)
  }
  return lines
}

/** Null for a content without an RTP description or an ICE-UDP transport. */
export function jingleContentToSdpSection(
  content: Element,
  kind: DescriptionKind,
  options: SectionOptions = {},
): SdpMediaSection | null {
  const description = contentDescription(content)
  const transport = contentTransport(content)
  if (!description || !transport) return null

  const mid = options.mid ?? (content.attrs.name || '0')
  const role = options.role ?? (kind === 'offer' ? 'initiator' : 'responder')
  const { offeredDirection, offeredExtmaps, allowMixedExtmaps = true } = options
  const media = contentMedia(content)
  const payloads = description.getChildren('payload-type')
  const candidates = transportCandidates(transport)
  const own = directionFromSenders(content.attrs.senders, role)
  const direction = kind === 'answer' && offeredDirection ? intersectDirection(own, offeredDirection) : own
  const mixed = allowMixedExtmaps && description.getChild('extmap-allow-mixed', NS.JINGLE_RTP_HDREXT)

  const ids = payloads.map(({ attrs }) => attrs.id).join(' ') || '111'
  const lines = [
    `m=${media} ${candidates[0]?.attrs.port || '9'} UDP/TLS/RTP/SAVPF ${ids}`,
    'c=IN IP4 0.0.0.0',
    'a=rtcp:9 IN IP4 0.0.0.0',
    ...transportLines(transport, kind),
    `a=mid:${mid}`,
    `a=${direction}`,
    'a=rtcp-mux',
    ...extmapLines(description, role, offeredExtmaps),
    ...(mixed ? ['a=extmap-allow-mixed'] : []),
    ...payloads.flatMap(codecLines),
    ...candidates.map(({ attrs }) => `a=${candidateLine(attrs)} generation 0`),
  ]
  return { name: mid, media, lines: lines.map(checkedLine) }
}

const completeSdp = (mids: string[], sections: string[][]): string =>
  joinSdp([
    'v=0',
    'o=- 0 0 IN IP4 0.0.0.0',
    's=-',
    't=0 0',
    ...(mids.length > 0 ? [`a=group:BUNDLE ${mids.join(' ')}`] : []),
    'a=msid-semantic: WMS *',
    ...sections.flat(),
  ])

export function jingleToSdp(jingle: Element, kind: DescriptionKind, role?: JingleRole): string {
  const sections = jingle
    .getChildren('content')
    .flatMap((content) => jingleContentToSdpSection(content, kind, { role }) ?? [])
  return completeSdp(
    sections.map(({ name }) => name),
    sections.map(({ lines }) => lines),
  )
}

/** The peer connection takes an answer only when its sections match those of our offer one to one. */
export function jingleAnswerToSdp(answer: Element, offerSdp: string, role: JingleRole = 'responder'): string {
  const offer = readSdp(offerSdp)
  if (offer.sections.length === 0) return jingleToSdp(answer, 'answer', role)

  const left = answer.getChildren('content')
  const take = (fits: (content: Element) => boolean) => {
    const index = left.findIndex(fits)
    return index < 0 ? undefined : left.splice(index, 1)[0]
  }
  const wanted = offer.sections.filter(({ media }) => media === 'audio' || media === 'video')
  // Names first, or a section without an answer of its own would take that of a later one.
  const chosen = new Map(wanted.map((section) => [section, take(({ attrs }) => attrs.name === section.mid)]))
  for (const section of wanted)
    if (!chosen.get(section))
      chosen.set(
        section,
        take((content) => contentMedia(content) === section.media),
      )

  const sections = offer.sections.map((section) => {
    const content = chosen.get(section)
    const converted =
      content &&
      jingleContentToSdpSection(content, 'answer', {
        mid: section.mid,
        role,
        offeredDirection: section.direction ?? offer.direction ?? 'sendrecv',
        offeredExtmaps: section.extmaps.length > 0 ? section.extmaps : offer.extmaps,
        allowMixedExtmaps: section.extmapAllowMixed || offer.extmapAllowMixed,
      })
    return converted?.lines ?? rejectedSection(section.media, section.mid)
  })
  return completeSdp(
    offer.sections.map(({ mid }) => mid),
    sections,
  )
}

export interface JingleTransport extends IceCredentials {
  /** Of its content. */
  name: string
  /** Each begins with "candidate:". */
  candidates: string[]
}

export const jingleTransports = (jingle: Element): JingleTransport[] =>
  jingle.getChildren('content').flatMap((content) => {
    const transport = contentTransport(content)
    if (!transport) return []
    const { ufrag = '', pwd = '' } = transport.attrs
    const candidates = transportCandidates(transport).map(({ attrs }) => candidateLine(attrs))
    return [{ name: content.attrs.name ?? '', ufrag: checkedLine(ufrag), pwd: checkedLine(pwd), candidates }]
  })

export function firstJingleCredentials(jingle: Element): IceCredentials | null {
  const found = jingleTransports(jingle).find(({ ufrag, pwd }) => ufrag && pwd)
  return found ? { ufrag: found.ufrag, pwd: found.pwd } : null
}
