import { signal } from '@/core/signal'

/** What the cabin's journal learns of the shared music and of the computers' sound. */
export const TRESIC_DIAGNOSTIC_CODES = [
  'TRESIC_APP_REQUESTED',
  'TRESIC_CAPTURE_READY',
  'TRESIC_CAPTURE_SIGNAL',
  'TRESIC_CAPTURE_FAILED',
  'TRESIC_CAPTURE_ENDED',
  'TRESIC_OFFER_SENT',
  'TRESIC_OFFER_RECEIVED',
  'TRESIC_ANSWER_SENT',
  'TRESIC_ANSWER_APPLIED',
  'TRESIC_SIGNAL_FAILED',
  'TRESIC_PEER_TIMEOUT',
  'TRESIC_RETRY',
  'TRESIC_RELAY_RETRY',
  'TRESIC_TARGETS_UNAVAILABLE',
  'TRESIC_FILE_UPLOAD_FAILED',
  'TRESIC_FILE_QUEUED',
  'TRESIC_FILE_DOWNLOAD_FAILED',
  'TRESIC_FILE_DECRYPT_FAILED',
  'TRESIC_FILE_DECODE_FAILED',
] as const
export type TresicDiagnosticCode = (typeof TRESIC_DIAGNOSTIC_CODES)[number]

/** The connection that a code is about. */
interface TresicDiagnosticDetail {
  identity: object
  kind: 'tresic-send' | 'tresic-receive'
}

type Listener = (room: string, code: TresicDiagnosticCode, detail?: TresicDiagnosticDetail) => void
const listeners = signal<Parameters<Listener>>()

/** The answer unsubscribes. */
export const onTresicDiagnostic = listeners.subscribe

/** Without a room nobody hears of it. A listener that fails stops neither the others nor the caller. */
export function noteTresicDiagnostic(room: string, code: TresicDiagnosticCode, detail?: TresicDiagnosticDetail): void {
  if (!room) return
  listeners.tell(room, code, detail)
}
