import { useState } from 'react'
import { observableStore } from '@/core/observableStore'

const useSayings = observableStore<readonly string[]>(() => [])

/** They are large, and nobody misses them while the chats come. */
export async function loadHintProverbs(): Promise<void> {
  const { hintProverbs } = await import('@/chat/composer/hintProverbs')
  useSayings.setState(hintProverbs, true)
}

/** Any saying but the current one; none until they are loaded. */
export function pickHintProverb(current?: string): string | undefined {
  const others = useSayings.getState().filter((saying) => saying !== current)
  return others[Math.floor(Math.random() * others.length)]
}

/** The saying of a field, as soon as there is one, and what brings the next. */
export function useHintProverb(): [saying: string | undefined, next: () => void] {
  const [saying, setSaying] = useState(() => pickHintProverb())
  const loaded = useSayings((sayings) => sayings.length > 0)
  if (loaded && !saying) setSaying(pickHintProverb())
  return [saying, () => setSaying(pickHintProverb(saying))]
}
