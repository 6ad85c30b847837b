import type { TroubledVoiceLink } from '@/core/session/contact'

export type VoiceLinkState = TroubledVoiceLink['state']

/** A link between two members whose voices don't pass at the moment. */
export interface VoicePair {
  /** The smaller first, by code units: every member names the pair alike. */
  nicks: readonly [string, string]
  state: VoiceLinkState
}

/** Where the two of a pair tell different things, the higher one is shown. */
const VOICE_LINK_SEVERITY: Readonly<Record<VoiceLinkState, number>> = {
  failed: 1,
  connecting: 2,
  reconnecting: 3,
}

/** What all members tell of their links, each pair once. `own`: null while the user isn't in voice. */
export function mergeCabinVoicePairs(
  inVoice: readonly string[],
  reported: Readonly<Record<string, readonly TroubledVoiceLink[]>>,
  ownNick: string,
  own: readonly TroubledVoiceLink[] | null,
): VoicePair[] {
  const members = new Set(inVoice)
  const pairs = new Map<string, VoicePair>()
  for (const member of members) {
    const theirs = Object.hasOwn(reported, member) ? reported[member]! : []
    for (const { nick, state } of member === ownNick ? (own ?? []) : theirs) {
      if (nick === member || !members.has(nick)) continue
      const nicks: [string, string] = member < nick ? [member, nick] : [nick, member]
      const key = JSON.stringify(nicks)
      const known = pairs.get(key)
      if (!known || VOICE_LINK_SEVERITY[state] > VOICE_LINK_SEVERITY[known.state]) pairs.set(key, { nicks, state })
    }
  }
  return [...pairs].toSorted(([a], [b]) => (a < b ? -1 : 1)).map(([, pair]) => pair)
}
