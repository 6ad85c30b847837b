import { memberName } from '@/core/chatprefs/chatName'
import { sameBareJid } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'

/** Whose a reaction is, by name. */
export const reactorNames = (chat: string, account: string, people: readonly string[]): string =>
  people.map((jid) => (sameBareJid(jid, account) ? 'вы' : memberName(chat, jid))).join(', ')

/** Those of a message, each emoji with its people. */
export const allReactors = (chat: string, account: string, { reactions = {} }: ChatMessage): string =>
  Object.entries(reactions)
    .flatMap(([emoji, people]) => (people.length > 0 ? `${emoji} ${reactorNames(chat, account, people)}` : []))
    .join('\n')
