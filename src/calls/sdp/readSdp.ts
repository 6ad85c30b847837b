import { type CandidateAttributes, type IceCredentials, parseCandidateLine } from '@/calls/sdp/candidates'
import { isSdpDirection, type SdpDirection } from '@/calls/sdp/directions'
import { attributeValues, sectionMid, splitSdp } from '@/calls/sdp/sdpLines'

const ENCRYPTED_EXTENSION = 'urn:ietf:params:rtp-hdrext:encrypt'

export interface Extmap {
  id: string
  direction?: string
  /** Its header extension travels encrypted; such ones are left out of every session. */
  encrypted: boolean
  uri: string
  /** What follows the URI, as written. */
  attributes: string
}

/** What may stand in a media section or, for all of them, at the top. */
interface SharedAttributes {
  direction?: SdpDirection
  ufrag: string
  pwd: string
  fingerprint?: { hash: string; value: string }
  setup?: string
  extmaps: Extmap[]
  extmapAllowMixed: boolean
}

export interface SdpSection extends SharedAttributes {
  media: string
  port: string
  /** One side doesn't take it, for want of a common codec or because it was dropped. */
  rejected: boolean
  /** Its own, or else its place among the sections. */
  mid: string
  rtcpMux: boolean
  codecs: { id: string; name: string; clockrate: string; channels: string }[]
  /** By payload. */
  formats: { id: string; text: string }[]
  /** `id`: a payload, or "*" for all. */
  feedback: { id: string; type: string; subtype: string }[]
  candidates: CandidateAttributes[]
}

export interface SdpSession extends SharedAttributes {
  sections: SdpSection[]
}

/** A word, and what follows the blank behind it. */
function splitWord(text: string): [word: string, rest: string] {
  const end = text.search(/\s/)
  return end < 0 ? [text, ''] : [text.slice(0, end), text.slice(end).trim()]
}

function readExtmap(value: string): Extmap {
  const [head, rest] = splitWord(value)
  const [id = '', direction] = head.split('/')
  const [first, behind] = splitWord(rest)
  const encrypted = first === ENCRYPTED_EXTENSION
  const [uri, attributes] = encrypted ? splitWord(behind) : [first, behind]
  return { id, direction, encrypted, uri, attributes }
}

function readCodec(value: string): SdpSection['codecs'][number] {
  const [id, codec] = splitWord(value)
  const [name = '', clockrate = '', channels = ''] = codec.split('/')
  return { id, name, clockrate, channels }
}

function readCandidate(line: string): CandidateAttributes | null {
  const candidate = parseCandidateLine(line)
  const generation = /\sgeneration\s+(\d+)/i.exec(line)?.[1]
  return candidate && { ...candidate, ...(generation && { generation }) }
}

function readShared(lines: string[]): SharedAttributes {
  const first = (name: string) => attributeValues(lines, name)[0]
  const [hash, value] = splitWord(first('fingerprint') ?? '')
  return {
    direction: lines.map((line) => line.slice('a='.length)).find(isSdpDirection),
    ufrag: first('ice-ufrag') ?? '',
    pwd: first('ice-pwd') ?? '',
    fingerprint: hash && value ? { hash, value } : undefined,
    setup: first('setup'),
    extmaps: attributeValues(lines, 'extmap').map(readExtmap),
    extmapAllowMixed: lines.includes('a=extmap-allow-mixed'),
  }
}

function readSection(lines: string[], index: number): SdpSection {
  const [media = '', port = ''] = lines[0]!.slice('m='.length).split(' ')
  return {
    ...readShared(lines),
    media,
    port,
    rejected: port === '0' && !lines.includes('a=bundle-only'),
    mid: sectionMid(lines) || String(index),
    rtcpMux: lines.includes('a=rtcp-mux'),
    codecs: attributeValues(lines, 'rtpmap').map(readCodec),
    formats: attributeValues(lines, 'fmtp').map((value) => {
      const [id, text] = splitWord(value)
      return { id, text }
    }),
    feedback: attributeValues(lines, 'rtcp-fb').map((value) => {
      const [id, rest] = splitWord(value)
      const [type, subtype] = splitWord(rest)
      return { id, type, subtype }
    }),
    candidates: attributeValues(lines, 'candidate').flatMap((value) => readCandidate(`candidate:${value}`) ?? []),
  }
}

/** What a session holds of a description. Every value stays the text that it was: encrypted signals refuse numbers. */
export function readSdp(sdp: string): SdpSession {
  const { head, sections } = splitSdp(sdp)
  return { ...readShared(head), sections: sections.map(readSection) }
}

/** Of the first section, or else of the top; empty texts when there are none. */
export function sdpIceCredentials(sdp: string): IceCredentials {
  const session = readSdp(sdp)
  const first = session.sections[0]
  return { ufrag: first?.ufrag || session.ufrag, pwd: first?.pwd || session.pwd }
}
