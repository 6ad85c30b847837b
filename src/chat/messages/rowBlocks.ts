import { sameItems } from '@/core/sameItems'
import type { ChatMessage } from '@/core/session/chatMessage'
import { compareMessages, indexOfMessage } from '@/core/session/messageOrder'
import { sortedIndex } from '@/core/sortedIndex'

const BLOCK_ROWS = 36

/** Neighbouring rows, which the browser skips as one while they are far from the view. */
export interface Block {
  key: number
  messages: readonly ChatMessage[]
}

/**
 * The drawn messages in blocks; the same records where nothing changed. A message stays in the block that it came into:
 * in another one its row would be built anew, and stop what it plays.
 */
export function regroup(blocks: readonly Block[], drawn: readonly ChatMessage[]): readonly Block[] {
  const starts = blocks.map(({ messages }) => indexOfMessage(drawn, messages[0]!))
  const newest = blocks.at(-1)?.messages.at(-1)
  const end = newest ? sortedIndex(drawn, newest, compareMessages) : 0
  const kept = blocks
    .map((block, n) => ({ block, from: starts[n]!, to: starts[n + 1] ?? end }))
    .filter(({ from, to }) => from < to)

  const [oldestKept, newestKept] = [kept[0], kept.at(-1)]
  if (oldestKept && oldestKept.to <= BLOCK_ROWS) oldestKept.from = 0
  if (newestKept && drawn.length - newestKept.from <= BLOCK_ROWS) newestKept.to = drawn.length

  let lastKey = Math.max(0, ...blocks.map(({ key }) => key))
  const newBlocks = (from: number, to: number): Block[] =>
    Array.from({ length: Math.ceil((to - from) / BLOCK_ROWS) }, (_, n) => ({
      key: ++lastKey,
      messages: drawn.slice(from + n * BLOCK_ROWS, Math.min(to, from + (n + 1) * BLOCK_ROWS)),
    }))
  const next = [
    ...newBlocks(0, oldestKept?.from ?? 0),
    ...kept.map(({ block, from, to }) => {
      const messages = drawn.slice(from, to)
      return sameItems(messages, block.messages) ? block : { key: block.key, messages }
    }),
    ...newBlocks(newestKept?.to ?? 0, drawn.length),
  ]
  return sameItems(next, blocks) ? blocks : next
}
