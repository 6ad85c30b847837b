import { toBinaryString } from '@/core/bytes'
import type { OmemoSnapshot } from '@/crypto/worker/protocol'
import { isOpen } from './sessionRecord'
import { deserializeRecord, serializeRecord } from './sessionRecordText'

/**
 * Prepares a backup's keys for use. Messages sent since the backup used up keys that it still counts as fresh, so its
 * sessions may read on but never send: the next message starts a new one.
 */
export function withoutSendingChains(snapshot: OmemoSnapshot): OmemoSnapshot {
  return Object.fromEntries(
    Object.entries(snapshot).flatMap(([key, value]) => {
      if (!key.startsWith('session:')) return [[key, value]]
      const record = retiredRecord(value)
      return record === undefined ? [] : [[key, record]]
    }),
  )
}

/** None for a record that can't be read: it would fail on every use. */
function retiredRecord(text: unknown): string | undefined {
  try {
    const record = deserializeRecord(String(text))
    for (const session of record.sessions.values()) {
      session.chains.delete(toBinaryString(session.currentRatchet.ephemeralKeyPair.pubKey))
      if (isOpen(session)) session.indexInfo.closed = Date.now()
    }
    return serializeRecord(record)
  } catch {
    return undefined
  }
}
