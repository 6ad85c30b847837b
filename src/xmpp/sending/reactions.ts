/* XEP-0444: Message Reactions */

import { makeId } from '@/core/ids'
import { MAX_REACTION_LENGTH, MAX_REACTIONS, withoutMarkPiles } from '@/core/incomingBounds'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import type { ChatMessage } from '@/core/session/chatMessage'
import { isRoom } from '@/core/session/contact'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { idForOthers } from '@/core/session/storedMessages'
import { captureSession } from '@/xmpp/client/captureSession'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { DeliveryRefused, DeliveryUnconfirmed } from '@/xmpp/outbox/outboxErrors'
import { control } from '@/xmpp/ports'
import { sendConfirmed } from '@/xmpp/sending/sendConfirmed'

/** Everything that one person reacted with on one message. */
export interface ParsedReactions {
  toMessageId: string
  /** Bare JID of the sender, or of the room. */
  from: string
  emojis: string[]
}

/** Some programs leave the namespace out. */
const reactionsOf = (message: Element): Element | undefined =>
  message.getChild('reactions', NS.REACTIONS) ??
  message.getChildren('reactions').find(({ attrs }) => attrs.xmlns === undefined)

export const hasReactions = (message: Element): boolean => Boolean(reactionsOf(message))

export function parseReactions(message: Element): ParsedReactions | null {
  const reactions = reactionsOf(message)
  const from = bareJid(message.attrs.from)
  if (!reactions?.attrs.id || !from) return null
  const emojis = reactions
    .getChildren('reaction')
    .map((reaction) => reaction.text().trim())
    .filter((emoji) => emoji && emoji.length <= MAX_REACTION_LENGTH)
    .map(withoutMarkPiles)
  return { toMessageId: reactions.attrs.id, from, emojis: [...new Set(emojis)].slice(0, MAX_REACTIONS) }
}

const toggled = (emojis: readonly string[], emoji: string): string[] =>
  emojis.includes(emoji) ? emojis.filter((other) => other !== emoji) : [...emojis, emoji]

/** Adds or takes back one reaction. It shows at once, and disappears again when it can't be sent. */
export async function toggleReaction(chatJid: string, message: ChatMessage, emoji: string): Promise<void> {
  const { client, account: own, sameAccount, sameConnection } = captureSession()
  const store = useSession.getState()
  if (!client || !own) throw new Error('Not connected')

  const chat = bareJid(chatJid)
  const after = toggled(store.getMyReactions(chat, message), emoji)
  store.setMessageReactions(chat, message, own, after)
  try {
    const type = isRoom(findContact(store.contacts, chat)) ? 'groupchat' : 'chat'
    const reactions = xml(
      'reactions',
      { xmlns: NS.REACTIONS, id: idForOthers(chat, message) },
      ...after.map((each) => xml('reaction', {}, each)),
    )
    const sealed = await control.seal('reactions', chat, type, reactions)
    if (!sameConnection()) throw new Error('Сеанс сменился')
    const stanza = xml('message', { type, to: chat, id: makeId('rx') }, ...sealed, xml('no-store', { xmlns: NS.HINTS }))
    await sendConfirmed(client, stanza).catch((error: unknown) => {
      // The server stores no reaction for somebody who is offline, and returns it. The user's own devices got it all
      // the same.
      if (type === 'groupchat' || !(error instanceof DeliveryRefused)) throw error
    })
    log.info('msg', 'encrypted reaction sent', { messageId: message.id, count: after.length, to: chat })
  } catch (error) {
    log.error('msg', 'reaction send failed', error)
    // Only this reaction is undone: others that were added meanwhile succeed or fail on their own.
    if (sameAccount())
      store.setMessageReactions(chat, message, own, toggled(store.getMyReactions(chat, message), emoji))
    const lineBroke = error instanceof DeliveryUnconfirmed || (sameAccount() && !sameConnection())
    throw lineBroke ? new Error('Реакция не отправлена. Проверьте связь.') : error
  }
}
