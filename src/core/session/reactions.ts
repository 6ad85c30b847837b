import type { ChatMessage } from '@/core/session/chatMessage'

/*
 * Each person has one word on a message: everything that he reacts with. It comes live, from archives, from his other
 * devices and with stored copies, in any order. The one that he said last counts (`reactedAt`), also when it took
 * everything back.
 */

/** All that one person reacts with on a message, and since when. */
export interface ReactionWord {
  /** Bare JID. */
  who: string
  emojis: readonly string[]
  at: number
}

type Reacted = Pick<ChatMessage, 'reactions' | 'reactedAt'>

export const reactionsOf = ({ reactions = {} }: Reacted, who: string): string[] =>
  Object.entries(reactions).flatMap(([emoji, people]) => (people.includes(who) ? [emoji] : []))

/** Earlier versions don't tell when. */
const saidAt = ({ reactedAt = {} }: Reacted, who: string): number =>
  Object.hasOwn(reactedAt, who) ? reactedAt[who]! : 0

/** When a word that is said now must be dated so that it counts. */
export const timeOfWord = (message: ChatMessage, who: string, now: number): number =>
  Math.max(now, saidAt(message, who) + 1)

/**
 * Of what one person said at the same moment, on two devices or in an earlier version, everybody takes the same: what
 * has more.
 */
const winsOver = (before: readonly string[], wanted: readonly string[]): boolean =>
  wanted.length === before.length ? wanted.toSorted().join() > before.toSorted().join() : wanted.length > before.length

/** The message with that word, or as it is where the person has said something since. */
export function withReactions<T extends ChatMessage>(message: T, { who, emojis, at }: ReactionWord): T {
  const [before, wanted] = [reactionsOf(message, who), [...new Set(emojis)].filter(Boolean)]
  const last = saidAt(message, who)
  const isOld = at === last ? !winsOver(before, wanted) : at < last
  if (message.retracted || isOld) return message
  const others = Object.entries(message.reactions ?? {}).map(
    ([emoji, people]) => [emoji, people.filter((jid) => jid !== who)] as const,
  )
  const people = new Map(others) // what only he had given, too: if he keeps it, it stays in its place
  const reactedAt = { ...message.reactedAt, [who]: at }
  // They come in any order, and show in the one in which they were said.
  const byTime = (a: string, b: string) => saidAt({ reactedAt }, a) - saidAt({ reactedAt }, b)
  for (const emoji of wanted) people.set(emoji, [...(people.get(emoji) ?? []), who].toSorted(byTime))
  const given = [...people].filter(([, by]) => by.length > 0)
  return { ...message, reactions: given.length > 0 ? Object.fromEntries(given) : undefined, reactedAt }
}

/** The message with what people said last on another copy of it. */
export function withReactionsOf<T extends ChatMessage>(message: T, copy: Reacted): T {
  const people = new Set([...Object.values(copy.reactions ?? {}).flat(), ...Object.keys(copy.reactedAt ?? {})])
  return [...people].reduce(
    (merged, who) => withReactions(merged, { who, emojis: reactionsOf(copy, who), at: saidAt(copy, who) }),
    message,
  )
}
