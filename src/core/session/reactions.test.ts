import { expect, test } from 'vitest'
import type { ChatMessage } from '@/core/session/chatMessage'
import { reactionsOf, type ReactionWord, withReactions, withReactionsOf } from '@/core/session/reactions'

const [olga, petr] = ['olga@a.test', 'petr@a.test']
const text: ChatMessage = { id: 'm1', from: olga, to: petr, body: 'Привет', ts: 1, mine: false }
const says = (at: number, emojis: string[], who = olga): ReactionWord => ({ who, emojis, at })
const hear = (words: readonly ReactionWord[]) => words.reduce<ChatMessage>(withReactions, text)

test.each([
  ['a heart that was taken back doesn’t return', [says(1, ['🔥']), says(2, [])], ''],
  ['the last of several words counts', [says(3, ['🔥']), says(1, ['👍']), says(2, ['👍', '🔥'])], '🔥'],
  ['two devices that react at the same moment come to one word', [says(1, ['🔥']), says(1, ['👍'])], '🔥'],
  ['a second heart in the same moment stays', [says(1, ['🔥']), says(1, ['🔥', '👍'])], '🔥👍'],
  ['nobody else has a say', [says(1, ['🔥']), says(2, [], petr)], '🔥'],
])('%s, in whichever order they come', (_case, words, last) => {
  for (const order of [words, words.toReversed()]) {
    const message = hear(order)
    expect(reactionsOf(message, olga).join('')).toBe(last)
    expect(hear([...order, ...words])).toEqual(message)
    expect(withReactionsOf(hear(order.slice(1)), hear(order.slice(0, 1)))).toEqual(message) // of two stored copies
  }
})

test('people stand in the order in which they reacted, whoever is heard first', () => {
  const words = [says(1, ['❤️'], petr), says(2, ['❤️'])]
  for (const order of [words, words.toReversed()]) expect(hear(order).reactions).toEqual({ '❤️': [petr, olga] })
})

test('what one gives stays in its place as he adds to it', () => {
  const both = hear([says(1, ['👍']), says(2, ['❤️'], petr), says(3, ['👍', '❤️'])])
  expect(Object.keys(both.reactions!)).toEqual(['👍', '❤️'])
})

test('nothing is said of what was taken back', () => {
  const gone = { ...text, retracted: true as const }
  expect(withReactions(gone, says(1, ['🔥']))).toBe(gone)
})

test('a word that is told again changes nothing, whatever others chose before', () => {
  const words = [says(1, ['❤️'], petr), says(2, ['👍', '❤️'])]
  const message = hear(words)
  expect(words.reduce(withReactions, message)).toBe(message)
})
