import type { Element } from '@xmpp/client-core'
import { perAccount } from '@/core/account/perAccount'
import { bareJid } from '@/core/jid'
import type { ReactionWord } from '@/core/session/reactions'
import { serverNow } from '@/core/serverTime'
import { useSession } from '@/core/session/sessionStore'
import { findStoredMessage } from '@/core/session/storedMessages'
import { repeatChanges } from '@/xmpp/actions/recentChanges'
import { control } from '@/xmpp/ports'
import { chatOf } from '@/xmpp/receiving/messageElement'
import { groupAuthorOf } from '@/xmpp/rooms/groupAuthor'
import { parseReactions } from '@/xmpp/sending/reactions'

/** What somebody reacts with on a message of the chat. */
export interface Reaction extends ReactionWord {
  chat: string
  /** What others call that message. */
  targetId: string
}

/**
 * Of one person in one chat. Archives are read upwards, and what was said of a text comes before it: whoever reacts to
 * thirty texts a day gets there in three months. A page that scrolls up farther then shows older texts without his
 * hearts.
 */
const KEPT_EARLY = 3000

/** Reactions to messages that aren't here yet: by chat and person, then by message. */
const early = perAccount(() => new Map<string, Map<string, Map<string, Reaction>>>())

function keepEarly(reaction: Reaction): void {
  const { chat, who, targetId, at } = reaction
  const people = early().get(chat) ?? new Map<string, Map<string, Reaction>>()
  const his = people.get(who) ?? new Map<string, Reaction>()
  early().set(chat, people.set(who, his))
  if ((his.get(targetId)?.at ?? 0) > at) return
  his.set(targetId, reaction)
  if (his.size > KEPT_EARLY) his.delete(his.keys().next().value!)
}

/** What a control message says of a text, once it is opened. */
export function reactionIn(opened: Element, me: string): Reaction | undefined {
  const said = control.isAuthenticated(opened) ? parseReactions(opened) : null
  const who = opened.attrs.type === 'groupchat' ? groupAuthorOf(opened) : said?.from
  if (!said || !who) return undefined
  // Earlier versions don't tell when, and send to whoever is there.
  const { toMessageId: targetId, emojis, at = serverNow() } = said
  return { chat: chatOf(opened, me), targetId, who, emojis, at }
}

/** In whichever order they come: of each person the last word on a message counts. */
export function takeReactions(reactions: readonly Reaction[]): void {
  for (const chat of new Set(reactions.map((reaction) => reaction.chat))) {
    const words = reactions.flatMap((reaction) => {
      if (reaction.chat !== chat) return []
      const message = findStoredMessage(chat, reaction.targetId)
      if (!message) keepEarly(reaction)
      return message ? [{ ...reaction, message }] : []
    })
    if (words.length > 0) useSession.getState().takeReactions(chat, words)
  }
}

/** New messages are in their chat: what was said of them before they came counts now. */
export function noteThere(chat: string, ids: readonly string[]): void {
  repeatChanges(chat, new Set(ids))
  const people = [...(early().get(bareJid(chat))?.values() ?? [])]
  const found = people.flatMap((his) =>
    ids.flatMap((id) => {
      const reaction = his.get(id)
      return reaction && his.delete(id) ? [reaction] : []
    }),
  )
  if (found.length > 0) takeReactions(found)
}

/** The stored history came after the archive was read, as on a slow disk. */
export function noteAllThere(chat: string): void {
  repeatChanges(chat)
  const waiting = [...(early().get(bareJid(chat))?.values() ?? [])].flatMap((his) => [...his.values()])
  early().delete(bareJid(chat))
  takeReactions(waiting)
}
