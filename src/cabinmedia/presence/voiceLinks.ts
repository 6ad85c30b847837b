import { bareJid, CABIN_VOICE_LIMIT } from '@/core/jid'
import type { TroubledVoiceLink } from '@/core/session/contact'

const STATES: readonly string[] = ['connecting', 'reconnecting', 'failed'] satisfies TroubledVoiceLink['state'][]
const LONGEST_NICK = 256

const isState = (state: string | undefined): state is TroubledVoiceLink['state'] => STATES.includes(state ?? '')

/** The links of one member that may be shown, by code units of their nicks. He can have no more than the others. */
export function normalizeVoiceLinks(
  links: readonly { nick?: string; state?: string }[],
  owner: string,
): TroubledVoiceLink[] {
  const known = new Map<string, TroubledVoiceLink>()
  for (const { nick = '', state } of links.slice(0, CABIN_VOICE_LIMIT - 1))
    if (nick && nick !== owner && nick.length <= LONGEST_NICK && isState(state) && !known.has(nick))
      known.set(nick, { nick, state })
  return [...known.values()].toSorted((a, b) => (a.nick < b.nick ? -1 : 1))
}

let announced: { room: string; links: readonly TroubledVoiceLink[] } | undefined

/** What the own presences tell of the user's links; one room at a time. */
export const announcedVoiceLinks = (room: string): readonly TroubledVoiceLink[] =>
  announced?.room === bareJid(room) ? announced.links : []

/** False when the room has just these already. */
export function rememberVoiceLinks(room: string, links: readonly TroubledVoiceLink[]): boolean {
  const known = announcedVoiceLinks(room)
  const same =
    known.length === links.length &&
    known.every(({ nick, state }, at) => nick === links[at]!.nick && state === links[at]!.state)
  if (!same) announced = { room: bareJid(room), links }
  return !same
}

export function forgetVoiceLinks(room: string): void {
  if (announced?.room === bareJid(room)) announced = undefined
}
