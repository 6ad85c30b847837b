import type { QuizPress, QuizRound } from '@/domvara/state/records'

export const QUIZ_ROUND_MS = 5000
/** A press still counts so long after the excerpt. */
export const QUIZ_GRACE_MS = 1500

/** Where the excerpt begins: neither at the very beginning of the track nor near its end. */
export function quizStartOffset(duration: number, random: number): number {
  if (!(duration > QUIZ_ROUND_MS)) return 0
  const low = duration * 0.1
  const high = Math.max(low, duration * 0.9 - QUIZ_ROUND_MS)
  return Math.round(low + (high - low) * Math.min(1, Math.max(0, random)))
}

export const isQuizPressInTime = ({ startsAt, endsAt }: Pick<QuizRound, 'startsAt' | 'endsAt'>, at: number): boolean =>
  at >= startsAt && at <= endsAt + QUIZ_GRACE_MS

/** Whoever was first; of two at once the one whose id comes first. */
export function quizWinner(presses: readonly QuizPress[], round: QuizRound): QuizPress | null {
  const inTime = presses.filter(({ at }) => isQuizPressInTime(round, at))
  return inTime.toSorted((a, b) => a.at - b.at || (a.peerId < b.peerId ? -1 : 1))[0] ?? null
}
