import { parseJson, recordOf } from '@/core/json'

/** What travels as text beside the file's bytes. */
type TransferControl =
  /** The receiver wrote so many bytes. */
  | { t: 'ack'; bytes: number }
  /** The sender sent all of them, or the receiver saved them. */
  | { t: 'done'; bytes: number }
  | { t: 'error'; message: string }

const MAX_TEXT_LENGTH = 4096
const MAX_MESSAGE_LENGTH = 240

export const transferControlText = (control: TransferControl): string => JSON.stringify(control)

/** None for anything else. */
export function parseTransferControl(text: string): TransferControl | undefined {
  if (text.length > MAX_TEXT_LENGTH) return undefined
  const { t, bytes, message } = recordOf(parseJson(text))
  if (t === 'error') return { t, message: typeof message === 'string' ? message.slice(0, MAX_MESSAGE_LENGTH) : '' }
  if (t !== 'ack' && t !== 'done') return undefined
  return Number.isSafeInteger(bytes) && (bytes as number) >= 0 ? { t, bytes: bytes as number } : undefined
}
