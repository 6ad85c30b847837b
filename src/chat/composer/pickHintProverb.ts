import { hintProverbs } from '@/chat/composer/hintProverbs'

/** Any saying but the current one. */
export function pickHintProverb(current?: string): string {
  const others = hintProverbs.filter((saying) => saying !== current)
  return others[Math.floor(Math.random() * others.length)] ?? hintProverbs[0]!
}
