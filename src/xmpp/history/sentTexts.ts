import { bareJid } from '@/core/jid'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { readStoredList, writeStoredList } from '@/core/storedList'

const KEPT = 200

const storageKey = (account: string) => `tremzorchat-sent:${bareJid(account)}`

/** The server has this text. The history learns that only with its next save, which a crash may forestall. */
export function noteSent(account: string, id: string): void {
  if (!platformBridge()?.historyPut) return
  const key = storageKey(account)
  writeStoredList(key, [...readStoredList(key), id].slice(-KEPT))
}

/** The ids of the last texts that the server took from this device. */
export const lastSent = (account: string): ReadonlySet<string> => new Set(readStoredList(storageKey(account)))
