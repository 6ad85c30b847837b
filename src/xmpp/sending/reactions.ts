/* XEP-0444: Message Reactions */

import { MAX_REACTION_LENGTH, MAX_REACTIONS, withoutMarkPiles } from '@/core/incomingBounds'
import { bareJid } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { serverNow } from '@/core/serverTime'
import type { ChatMessage } from '@/core/session/chatMessage'
import { findSameIdentity } from '@/core/session/messageIndex'
import { reactionsOf, timeOfWord } from '@/core/session/reactions'
import { useSession } from '@/core/session/sessionStore'
import { idForOthers, messagesWith, timeOfNew } from '@/core/session/storedMessages'
import type { Element } from '@/xmpp/client/createXmppClient'
import { requireOutbox } from '@/xmpp/outbox/textOutbox'

/** Everything that one person reacted with on one message. */
interface ParsedReactions {
  toMessageId: string
  /** Bare JID of the sender, or of the room. */
  from: string
  emojis: string[]
  /** When he said so; earlier versions don't tell. */
  at?: number
}

/** Some programs leave the namespace out. */
const elementOf = (message: Element): Element | undefined =>
  message.getChild('reactions', NS.REACTIONS) ??
  message.getChildren('reactions').find(({ attrs }) => attrs.xmlns === undefined)

export const hasReactions = (message: Element): boolean => Boolean(elementOf(message))

export function parseReactions(message: Element): ParsedReactions | null {
  const reactions = elementOf(message)
  const from = bareJid(message.attrs.from)
  if (!reactions?.attrs.id || !from) return null
  const emojis = reactions
    .getChildren('reaction')
    .map((reaction) => reaction.text().trim())
    .filter((emoji) => emoji && emoji.length <= MAX_REACTION_LENGTH)
    .map(withoutMarkPiles)
  const { id: toMessageId, at: since } = reactions.attrs
  const at = Number.isFinite(Number(since)) ? Number(since) : undefined
  return { toMessageId, from, emojis: [...new Set(emojis)].slice(0, MAX_REACTIONS), at }
}

const toggled = (emojis: readonly string[], emoji: string): string[] =>
  emojis.includes(emoji) ? emojis.filter((other) => other !== emoji) : [...emojis, emoji]

/** Adds or takes back one reaction. It shows at once, and the others see it with this connection or a later one. */
export function toggleReaction(chatJid: string, message: ChatMessage, emoji: string): void {
  const outbox = requireOutbox()
  const chat = bareJid(chatJid)
  const [me, known] = [outbox.account()!, findSameIdentity(messagesWith(chat), message) ?? message]
  const before = reactionsOf(known, me)
  const emojis = toggled(before, emoji)
  const at = timeOfWord(known, me, serverNow())
  useSession.getState().takeReactions(chat, [{ message, who: me, emojis, at }])
  outbox.change(chat, { kind: 'reactions', targetId: idForOthers(chat, message), emojis, before, at }, timeOfNew(chat))
}
