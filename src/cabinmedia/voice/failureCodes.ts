import { CallSignalSecurityError } from '@/core/protocol/elementTree'
import { TookTooLong } from '@/core/withTimeout'

export const PEER_CONNECT_TIMEOUT_TEXT = 'Участник не завершил подключение вовремя'

/** What encryption found odd about the place or time of a signal. */
export const SIGNALING_CONTEXT_CODES = [
  'SIGNALING_CONTEXT_ID_MISMATCH',
  'SIGNALING_CONTEXT_CLOCK_OUT_OF_RANGE',
  'SIGNALING_CONTEXT_ROUTE_MISMATCH',
] as const

/** One after the other, in a time that grows no faster than the text. */
const inTurn = (first: string, then: string) => `${first}(?:(?!${first}).)*(?:${then})`

const condition = (name: string) => new RegExp(`^${name}\\s*($|[:-])`, 'i')

/** The first that fits counts. */
const CODES: readonly (readonly [code: string, text: RegExp])[] = [
  ['PEER_CONNECT_TIMEOUT', new RegExp(`^${PEER_CONNECT_TIMEOUT_TEXT}$`, 'i')],
  [
    'PEER_CONNECT_TIMEOUT',
    new RegExp(`пир не отвеч|${inTurn('peer', 'connect|answer')}|${inTurn('connect', 'timeout')}`, 'i'),
  ],
  ['SIGNALING_SERVICE_UNAVAILABLE', condition('service-unavailable')],
  ['SIGNALING_REMOTE_TIMEOUT', condition('remote-server-timeout')],
  ['SIGNALING_RECIPIENT_UNAVAILABLE', condition('recipient-unavailable')],
  ['SIGNALING_REJECTED', condition('not-authorized')],
  ['SIGNALING_TARGET_NOT_FOUND', condition('item-not-found')],
  ['SIGNALING_CONTEXT_ROUTE_MISMATCH', /participant changed during/i],
  [
    'SIGNALING_CAPABILITY_UNAVAILABLE',
    new RegExp(`обновите приложение|${inTurn('защищённ', 'звонк')}|capability`, 'i'),
  ],
  ['SIGNALING_CONTEXT_REJECTED', /context|контекст/i],
  ['SIGNALING_IDENTITY_REJECTED', /identity|участник|recipient|получател/i],
  ['SIGNALING_ENCRYPTION_FAILED', /authentic|decrypt|защит|encrypt|omemo/i],
  ['SIGNALING_TIMEOUT', /timeout|timed out|время|не ответ/i],
  ['MICROPHONE_UNAVAILABLE', /notallowed|микрофон|доступ/i],
]

/** Why a session failed, by what the user reads about it. The journal, which holds no texts, gets only this. */
export const signalingFailureCode = (text: string): string =>
  CODES.find(([, pattern]) => pattern.test(text))?.[0] ?? 'NEGOTIATION_FAILED'

const RETRYABLE = ['service-unavailable', 'remote-server-timeout', 'recipient-unavailable']

/** Whether the same offer may succeed a little later. A matter of trust never does by itself. */
export function isRetryableError(error: unknown): boolean {
  // Nobody knows yet what a device understands that is merely slow.
  if (error instanceof CallSignalSecurityError) return error.cause instanceof TookTooLong
  const { name, condition: given, message } = (error ?? {}) as { name?: string; condition?: string; message?: string }
  return name === 'TimeoutError' || RETRYABLE.includes((given ?? message ?? '').trim())
}
