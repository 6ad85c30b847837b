import { bareJid } from '@/core/jid'
import { platformBridge } from '@/core/platform/bridgeTypes'
import type { ChatMessage } from '@/core/session/chatMessage'
import { readStoredList, writeStoredList } from '@/core/storedList'

const KEPT = 200

const storageKey = (account: string) => `tremzorchat-sent:${bareJid(account)}`

/**
 * Notes that the server has this message. The history stores that only with its next save, which a crash may prevent.
 */
export function noteSent(account: string, { id, ts }: Pick<ChatMessage, 'id' | 'ts'>): void {
  if (!platformBridge()?.historyPut) return
  const key = storageKey(account)
  writeStoredList(key, [...readStoredList(key), `${ts} ${id}`].slice(-KEPT))
}

/** Sending times of the last messages that the server accepted from this device, by id. */
export function lastSent(account: string): ReadonlyMap<string, number> {
  const times = new Map<string, number>()
  for (const entry of readStoredList(storageKey(account))) {
    const [, ts, id] = /^(\d{1,15}) (.+)$/.exec(entry) ?? []
    if (id) times.set(id, Number(ts))
  }
  return times
}
