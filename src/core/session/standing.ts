import { bareJid } from '@/core/jid'
import { signal } from '@/core/signal'
import type { ChatMessage } from '@/core/session/chatMessage'

/**
 * How much of an open chat its user has seen: all of it at its `end`, otherwise as far down as the view tells. What is
 * below stays unread, on all his devices.
 */
type Standing = 'end' | (() => ChatMessage | undefined)

const standings = new Map<string, Exclude<Standing, 'end'>>()
const moved = signal<[isEnd: boolean]>()
/** Told whenever somebody may have seen more of a chat. */
export const onSeenMore = moved.subscribe
export const standingIn = (peer: string): Standing => standings.get(bareJid(peer)) ?? 'end'

export function noteStanding(peer: string, standing: Standing): void {
  if (standing !== 'end') standings.set(bareJid(peer), standing)
  else if (!standings.delete(bareJid(peer))) return
  moved.tell(standing === 'end')
}

/** Whoever leaves a chat hasn't been at its end. */
export const forgetStanding = (peer: string): void => void standings.delete(bareJid(peer))
