import { toHex } from '@/core/bytes'
import { bareJid } from '@/core/jid'
import { traceFinish, traceGet, traceStart, traceStep } from '@/core/traces/processTraces'

const MAX_TEXT = 3071

/**
 * The trace id for one message's decryption: the same after a restart, and hashed so that it doesn't reveal who wrote.
 */
export async function omemoDiagnosticId(
  me: string,
  peer: string,
  mine: boolean,
  nick: string,
  messageId: string,
): Promise<string | undefined> {
  if (!me || !peer || !messageId || messageId.length > MAX_TEXT || nick.length > MAX_TEXT) return undefined
  try {
    const text = JSON.stringify([bareJid(me), bareJid(peer), mine, nick, messageId])
    return `omemo:h:${toHex(new Uint8Array(await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text))))}`
  } catch {
    return undefined
  }
}

export type DecryptFailure = 'failed' | 'interrupted' | 'fallback'

const DECRYPT_TRACE_TEXTS: Record<DecryptFailure, string> = {
  failed: 'Расшифровка завершилась без результата.',
  interrupted: 'Попытка расшифровки завершилась с ошибкой.',
  fallback: 'Получена заглушка OMEMO без зашифрованного конверта.',
}

export function traceDecryptFailure(id: string, kind: DecryptFailure): void {
  const trace = traceGet(id)
  if (trace?.finishedAt !== undefined && !trace.ok) return
  if (!trace || trace.ok) traceStart(id, 'Расшифровка сообщения (OMEMO)')
  traceStep(id, 'error', DECRYPT_TRACE_TEXTS[kind])
  traceFinish(id, false)
}
