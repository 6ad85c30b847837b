/*
 * Turns whatever was thrown over a signal into one journal code: a known context code on the
 * failure wins, then the first pattern that fits its message, then the general code.
 */
import { SIGNALING_CONTEXT_CODES } from '@/cabinmedia/voice/failureCodes'
import type { CabinEventCode } from '@/cabins/journal/eventCodes'

/** The first that fits counts. */
const CODES: readonly (readonly [code: CabinEventCode, text: RegExp])[] = [
  ['SIGNALING_REPLAY_REJECTED', /replay/i],
  ['SIGNALING_CONTEXT_REJECTED', /context|контекст|account changed|room does not match/i],
  ['SIGNALING_IDENTITY_REJECTED', /identity|участник|recipient|получател/i],
  ['SIGNALING_ENCRYPTION_FAILED', /authentic|decrypt|защит|encrypt|omemo/i],
]

/** Why an encrypted signal of a member wasn't opened. */
export function rejectedSignalCode(failure: unknown): CabinEventCode {
  const { contextCode } = (failure ?? {}) as { contextCode?: unknown }
  const known = SIGNALING_CONTEXT_CODES.find((code) => code === contextCode)
  const text = failure instanceof Error ? failure.message : ''
  // A message "replay in old context" fits two patterns and gives SIGNALING_REPLAY_REJECTED, as
  // that row stands first.
  return known ?? CODES.find(([, pattern]) => pattern.test(text))?.[0] ?? 'SIGNALING_REJECTED'
}
