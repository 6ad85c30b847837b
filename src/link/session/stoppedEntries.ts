import { perAccount } from '@/core/account/perAccount'
import { keepItemAnyway } from '@/core/keptStorage'
import { parseItem } from '@/core/storedItem'
import { linkOwner } from '@/link/session/linkAccount'

const itemOf = (owner: string) => `tremzor.link.stopped:${owner}`

/** Whom the owner threw out: neither password nor grant opens the computer for them before he lets them in again. */
const stopped = perAccount(() => {
  const stored = parseItem(itemOf(linkOwner()))
  return new Set<unknown>(Array.isArray(stored) ? stored : [])
})

export const isEntryStopped = (peer: string): boolean => stopped().has(peer)

export function stopEntries(peer: string, stop: boolean): void {
  const people = stopped()
  if (people.has(peer) === stop) return
  if (stop) people.add(peer)
  else people.delete(peer)
  keepItemAnyway(itemOf(linkOwner()), JSON.stringify([...people])) // a full storage mustn't open the door again
}
