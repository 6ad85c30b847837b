export interface SdpLines {
  /** What stands before the first section. */
  head: string[]
  /** Each an "m=" line and what belongs to it. */
  sections: string[][]
}

export function splitSdp(sdp: string): SdpLines {
  const lines = sdp.split(/\r?\n/)
  while (lines.at(-1) === '') lines.pop()
  const head: string[] = []
  const sections: string[][] = []
  for (const line of lines) {
    if (line.startsWith('m=')) sections.push([line])
    else (sections.at(-1) ?? head).push(line)
  }
  return { head, sections }
}

export const joinSdp = (lines: string[]): string => lines.map((line) => `${line}\r\n`).join('')

/** All values of an attribute, in their order. */
export function attributeValues(lines: string[], name: string): string[] {
  const start = `a=${name}:`
  return lines.filter((line) => line.startsWith(start)).map((line) => line.slice(start.length).trim())
}

export const sectionMid = (section: string[]): string => attributeValues(section, 'mid')[0] ?? ''

export const sectionMedia = (section: string[]): string => /^m=(\S+)/.exec(section[0] ?? '')?.[1] ?? 'audio'

export const isRejectedSection = (section: string[]): boolean => /^m=\S+ 0 /.test(section[0] ?? '')

/** Browsers refuse a data channel's section in the form of a voice's. */
const rejectedForm = (media: string) =>
  media === 'application' ? 'UDP/DTLS/SCTP webrtc-datachannel' : 'UDP/TLS/RTP/SAVPF 0'

export const rejectedSection = (media: string, mid: string): string[] => [
  `m=${media} 0 ${rejectedForm(media)}`,
  'c=IN IP4 0.0.0.0',
  `a=mid:${mid}`,
  'a=inactive',
]
