import { slidingWindowAdmit } from '@/domvara/signs/slidingWindow'
import { held } from '@/domvara/state/heldBeside'
import { newShuttleId } from '@/domvara/state/shuttleId'
import { getShuttleState, setShuttleState } from '@/domvara/state/shuttleState'
import { DONE, NOT_ACTIVE, refused, type ShuttleResult } from '@/domvara/state/shuttleResult'

export const REACTION_EMOJIS = [
  '\u2764\uFE0F',
  '\u{1F602}',
  '\u{1F44F}',
  '\u{1F525}',
  '\u{1F62E}',
  '\u{1F622}',
] as const
export const REACTION_LIFETIME_MS = 2600
const MOST_SHOWN = 30
const RATE = { windowMs: 3000, most: 6 }

function showReaction(emoji: string, name: string): void {
  const id = newShuttleId()
  const reaction = { id, emoji, name, at: Date.now() }
  setShuttleState({ reactions: [...getShuttleState().reactions, reaction].slice(-MOST_SHOWN) })
  setTimeout(() => {
    const { reactions } = getShuttleState()
    const left = reactions.filter((other) => other.id !== id)
    if (left.length < reactions.length) setShuttleState({ reactions: left })
  }, REACTION_LIFETIME_MS)
}

export function sendReaction(emoji: string): ShuttleResult {
  const { channelId, displayName } = getShuttleState()
  if (!channelId) return NOT_ACTIVE
  const stamps = slidingWindowAdmit(held.reactionStamps, Date.now(), RATE.windowMs, RATE.most)
  if (!stamps) return refused('Не так часто: реакции – не больше шести за три секунды.')
  held.reactionStamps = stamps
  showReaction(emoji, `${displayName} (вы)`)
  return DONE
}
