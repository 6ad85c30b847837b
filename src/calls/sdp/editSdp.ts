import type { Element } from '@xmpp/client-core'
import { isSdpDirection, type JingleRole, type SdpDirection } from '@/calls/sdp/directions'
import { contentMedia, jingleContentToSdpSection, type JingleTransport } from '@/calls/sdp/jingleToSdp'
import { checkedLine } from '@/calls/sdp/mediaParameters'
import {
  isRejectedSection,
  joinSdp,
  rejectedSection,
  sectionMedia,
  sectionMid,
  type SdpLines,
  splitSdp,
} from '@/calls/sdp/sdpLines'

/*
 * A running call changes one thing at a time, but the peer connection takes whole descriptions only: each change is
 * written into the description that is in force.
 */

const DIRECTION_LINES: readonly string[] = ['a=sendrecv', 'a=sendonly', 'a=recvonly', 'a=inactive']
const TRANSPORT_LINES: readonly string[] = ['a=ice-ufrag:', 'a=ice-pwd:', 'a=fingerprint:', 'a=setup:']

const isLive = (section: string[]) => !isRejectedSection(section)
const midsOf = (sections: string[][]) => sections.filter(isLive).map(sectionMid).filter(Boolean)

export const liveMids = (sdp: string): string[] => midsOf(splitSdp(sdp).sections)

/** The session version has up to 20 digits, more than a number keeps. */
const raiseVersion = (line: string) =>
  line.replace(/^(o=\S+ \S+ )(\d+)/, (_all, before: string, version: string) => `${before}${BigInt(version) + 1n}`)

/** Line numbers of where to put lines that belong behind the section's address. */
const afterAddress = (section: string[]) => section.findIndex((line) => line.startsWith('c=')) + 1 || 1

const insertAt = (lines: string[], index: number, added: string[]) => [
  ...lines.slice(0, index),
  ...added,
  ...lines.slice(index),
]

/** With a fresh BUNDLE line and the next session version. */
export function rebuildSdp({ head, sections }: SdpLines): string {
  const mids = midsOf(sections)
  const bundle = mids.length > 0 ? [`a=group:BUNDLE ${mids.join(' ')}`] : []
  const isBundle = (line: string) => line.startsWith('a=group:BUNDLE')
  let lines = head.flatMap((line) => (isBundle(line) ? bundle : [raiseVersion(line)]))
  if (!head.some(isBundle)) {
    const timing = lines.findIndex((line) => line.startsWith('t='))
    lines = insertAt(lines, timing < 0 ? lines.length : timing + 1, bundle)
  }
  return joinSdp([...lines, ...sections.flat()])
}

const withSetup = (section: string[], setup: string | undefined): string[] =>
  section.map((line) => (setup && line.startsWith('a=setup:') ? `a=setup:${setup}` : line))

/** All sections share one transport: a new one takes over what it doesn't say itself. */
function addTransportLines(section: string[], template: string[] | undefined): string[] {
  const taken = TRANSPORT_LINES.filter((start) => !section.some((line) => line.startsWith(start))).flatMap(
    (start) => template?.find((line) => line.startsWith(start)) ?? [],
  )
  return insertAt(section, afterAddress(section), taken)
}

const withLiveSetup = (section: string[], setup: string | undefined) =>
  isLive(section) ? withSetup(section, setup) : section

/** The number of a header extension and its meaning, whichever way it goes. */
const extensionIn = (line: string) => /^a=extmap:(\d+)(?!\d)\S* (\S+)/.exec(line)?.slice(1)

/**
 * The peer's next offer, with the contents that it adds. `taken`: numbers of header extensions that must not get another
 * meaning.
 */
export function addContentsToOffer(
  remoteSdp: string,
  contents: Element[],
  peerRole: JingleRole,
  setup: string | undefined,
  taken: ReadonlyMap<string, string> = new Map(),
): string {
  const { head, sections } = splitSdp(remoteSdp)
  const template = sections.find(isLive)
  const added = contents.flatMap((content) => {
    const converted = jingleContentToSdpSection(content, 'offer', { role: peerRole })
    if (!converted) return []
    const lines = converted.lines.filter((line) => {
      const [id = '', uri] = extensionIn(line) ?? []
      return (taken.get(id) ?? uri) === uri
    })
    return [withSetup(addTransportLines(lines, template), setup)]
  })
  // A name may stand there once: the section of a picture that was taken back makes room for the peer's.
  const takenOver = (section: string[]) =>
    isLive(section) ? undefined : added.find((lines) => sectionMid(lines) === sectionMid(section))
  const present = sections.map((section) => takenOver(section) ?? withLiveSetup(section, setup))
  return rebuildSdp({ head, sections: [...present, ...added.filter((lines) => !present.includes(lines))] })
}

export function setSectionDirection(
  sdp: string,
  mid: string,
  direction: SdpDirection,
  setup: string | undefined,
): string {
  const { head, sections } = splitSdp(sdp)
  const changed = sections.map((section) => {
    if (!isLive(section)) return section
    const lines = withSetup(section, setup)
    if (sectionMid(section) !== mid) return lines
    const others = lines.filter((line) => !DIRECTION_LINES.includes(line))
    return insertAt(others, others.findIndex((line) => line.startsWith('a=mid:')) + 1, [`a=${direction}`])
  })
  return rebuildSdp({ head, sections: changed })
}

interface AcceptedContents {
  offerSdp: string
  remoteSdp: string
  contents: Element[]
  peerRole: JingleRole
  setup?: string
}

/**
 * Leaves out the header extensions that our offer lacks: what the peer once said of them is out of date, and between
 * different browsers their numbers may mean others by now.
 */
export function answerInNumbersOf(offerSdp: string, answerSdp: string): string {
  const offered = splitSdp(offerSdp).sections
  const { head, sections } = splitSdp(answerSdp)
  const meaningIn = (line: string) => extensionIn(line)?.join(' ')
  const kept = sections.flatMap((section, index) => {
    const known = new Set((offered[index] ?? section).map(meaningIn))
    return section.filter((line) => known.has(meaningIn(line)))
  })
  return joinSdp([...head, ...kept])
}

/** The peer's answer to our new offer: what it accepted, and everything else as it was. */
export function contentAcceptAnswerSdp({ offerSdp, remoteSdp, contents, peerRole, setup }: AcceptedContents): string {
  const offer = splitSdp(offerSdp).sections
  const remote = splitSdp(remoteSdp)
  const template = remote.sections.find(isLive)
  const offeredMids = offer.map(sectionMid)
  const remoteMids = remote.sections.map(sectionMid)
  const used = new Set<Element>()

  const acceptedFor = (section: string[]): Element | undefined => {
    const mid = sectionMid(section)
    const named = contents.find(({ attrs }) => attrs.name === mid)
    if (named || remoteMids.includes(mid) || !isLive(section)) return named
    return contents.find(
      (content) =>
        !used.has(content) &&
        contentMedia(content) === sectionMedia(section) &&
        !offeredMids.includes(content.attrs.name ?? ''),
    )
  }

  const answer = offer.map((section, index) => {
    const mid = sectionMid(section)
    const content = acceptedFor(section)
    if (content) {
      used.add(content)
      const offeredDirection = section.map((line) => line.slice('a='.length)).find(isSdpDirection) ?? 'sendrecv'
      const converted = jingleContentToSdpSection(content, 'answer', { mid, role: peerRole, offeredDirection })
      if (converted) return withSetup(addTransportLines(converted.lines, template), setup)
    }
    const hasMid = (lines: string[] | undefined) => lines !== undefined && sectionMid(lines) === mid
    const kept = hasMid(remote.sections[index]) ? remote.sections[index] : remote.sections.find(hasMid)
    return kept ? withLiveSetup(kept, setup) : rejectedSection(sectionMedia(section), mid)
  })
  return answerInNumbersOf(offerSdp, rebuildSdp({ head: remote.head, sections: answer }))
}

/** The peer's description with the credentials and addresses of a restart. */
export function applyRestartCredentials(
  remoteSdp: string,
  transports: JingleTransport[],
  setup: string | undefined,
  toMid: (name: string) => string = (name) => name,
): string {
  const usable = transports.filter(({ ufrag, pwd }) => ufrag && pwd)
  const [first] = usable
  if (!first) return remoteSdp
  const { head, sections } = splitSdp(remoteSdp)

  const newHead = head.map((line) => {
    if (line.startsWith('a=ice-ufrag:')) return `a=ice-ufrag:${first.ufrag}`
    if (line.startsWith('a=ice-pwd:')) return `a=ice-pwd:${first.pwd}`
    return setup && line.startsWith('a=setup:') ? `a=setup:${setup}` : raiseVersion(line)
  })

  const transportOf = (mid: string) =>
    usable.find(({ name }) => name === mid) ?? usable.find(({ name }) => name && toMid(name) === mid)
  const own = sections.map((section) => (isLive(section) ? transportOf(sectionMid(section)) : undefined))
  const nobodyMeant = own.every((transport) => !transport)
  const replaced = ['a=ice-ufrag:', 'a=ice-pwd:', 'a=candidate:', 'a=end-of-candidates', ...(setup ? ['a=setup:'] : [])]

  const newSections = sections.map((section, index) => {
    if (!isLive(section)) return section
    const transport = own[index] ?? first
    const takesCandidates = own[index] || (nobodyMeant && index === sections.findIndex(isLive))
    const kept = section.filter((line) => !replaced.some((start) => line.startsWith(start)))
    const credentials = [`a=ice-ufrag:${transport.ufrag}`, `a=ice-pwd:${transport.pwd}`]
    if (setup) credentials.push(`a=setup:${setup}`)
    return [
      ...insertAt(kept, afterAddress(kept), credentials),
      ...(takesCandidates ? transport.candidates.map((candidate) => `a=${candidate}`) : []),
    ]
  })
  return joinSdp([...newHead, ...newSections.flat()].map(checkedLine))
}
