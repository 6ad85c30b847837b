import { memberName } from '@/core/chatprefs/chatName'
import { sameBareJid } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'

/** Whose a reaction is, by name. What was given to a text's former words agrees to no others. */
export const reactorNames = (
  chat: string,
  account: string,
  people: readonly string[],
  { editedAt = 0, reactedAt = {} }: ChatMessage,
): string =>
  people
    .map((jid) => {
      const name = sameBareJid(jid, account) ? 'вы' : memberName(chat, jid)
      return (reactedAt[jid] ?? Infinity) < editedAt ? `${name} (до правки)` : name
    })
    .join(', ')

/** Those of a message, each emoji with its people. */
export const allReactors = (chat: string, account: string, message: ChatMessage): string =>
  Object.entries(message.reactions ?? {})
    .flatMap(([emoji, people]) => (people.length > 0 ? `${emoji} ${reactorNames(chat, account, people, message)}` : []))
    .join('\n')
