import { bareJid } from '@/core/jid'
import { isCatchingUp } from '@/core/ports'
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
/** Nobody has read past what is still to come above. */
export const standingIn = (peer: string): Standing =>
  isCatchingUp(bareJid(peer)) ? () => undefined : (standings.get(bareJid(peer)) ?? 'end')

const filled = signal<[peer: string]>()
/** Told when all that was missed in a chat is there. */
export const onCaughtUp = filled.subscribe

/** What the user sees of the chat counts from now on. */
export function noteCaughtUp(peer: string): void {
  filled.tell(bareJid(peer))
  moved.tell(false)
}

export function noteStanding(peer: string, standing: Standing): void {
  if (standing !== 'end') standings.set(bareJid(peer), standing)
  else if (!standings.delete(bareJid(peer))) return
  moved.tell(standing === 'end')
}

/** Whoever leaves a chat hasn't been at its end. */
export const forgetStanding = (peer: string): void => void standings.delete(bareJid(peer))
