import { foldRussian } from '@/assistant/commands/foldRussian'
import { MOST_MATCHES, rankByName } from '@/assistant/commands/rankByName'
import { stripQuotes } from '@/assistant/commands/spokenForms'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { soundForm } from '@/core/nameFinder'
import { type ChatKind, isChat } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'

interface NamedChat {
  jid: string
  /** As the chat list shows it: people rename each other. */
  name: string
  kind?: ChatKind
}

export function chatsByName(): NamedChat[] {
  const { jid: account, contacts } = useSession.getState()
  const { displayName } = useChatPrefs.getState()
  return contacts.filter(isChat).map((contact) => ({
    jid: contact.jid,
    name: displayName(contact, account),
    kind: contact.kind,
  }))
}

/** The first ending that a name has decides. */
const GENITIVES: readonly (readonly [ending: RegExp, genitive: string])[] = [
  [/(?<=[гкхжчшщ])а$/u, 'и'],
  [/а$/u, 'ы'],
  [/я$/u, 'и'],
  [/[йь]$/u, 'я'],
  [/(?<=[бвгджзклмнпрстфхцчшщ])$/u, 'а'],
]

/** Whether somebody of that name is meant by "для Маши" or "чат Ивана". */
export function isGenitiveOfName(name: string, query: string): boolean {
  const nominative = foldRussian(name)
  if (!/^[а-я]+$/u.test(nominative)) return false
  const rule = GENITIVES.find(([ending]) => ending.test(nominative))
  return rule !== undefined && nominative.replace(...rule) === foldRussian(query)
}

/** The nearest names, then those that the query is a form of. */
export function findChats(chats: readonly NamedChat[], text: string): NamedChat[] {
  const query = stripQuotes(text)
  const ranked = rankByName(chats, query)
  const others = chats.filter((chat) => !ranked.includes(chat) && isGenitiveOfName(chat.name, query))
  return [...ranked, ...others].slice(0, MOST_MATCHES)
}

const MEANS_SOMEBODY = /^(?:позвони|набери|напиши|ответь|открой (?:чат|переписку)(?: с| со)?)(?:те)? (.+)$/u

/** How a name sounds without the ending that its case gives it. */
const stem = (word: string) => soundForm(word).replace(/[aeiou]+$/, '')

/** Those meant by "позвони маме", "напиши Борису, что я опоздаю" or "открой чат с Аней". */
export function chatsMeant(chats: readonly NamedChat[], question: string): NamedChat[] {
  const [who = ''] = MEANS_SOMEBODY.exec(foldRussian(question.trim()))?.[1]!.split(/[,.!?]| что(?:бы)? /u) ?? []
  const words = who.split(' ').slice(0, 3)
  const said = words.flatMap((word) => [stem(word), stem(word.replace(/м$/u, ''))]) // "с Борисом"
  const named = ({ name }: NamedChat) =>
    foldRussian(name)
      .split(' ')
      .filter((word) => stem(word) && said.includes(stem(word))).length
  return chats
    .filter(named)
    .toSorted((a, b) => named(b) - named(a))
    .slice(0, MOST_MATCHES)
}
