import { perAccount } from '@/core/account/perAccount'
import { bareJid } from '@/core/jid'
import { recordOf } from '@/core/json'
import { parseItem, writeItem } from '@/core/storedItem'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'

/*
 * Cabins have no archive: the room itself repeats what was said since the server started. It names the authors only by
 * their nicks, which change hands, and by an id that it gives each person. Whose that is it tells while he is there.
 */

/** How many texts and read marks a cabin repeats: an evening of 200 texts that four others read. */
export const CABIN_HISTORY = 1000

/** So many outlive the run: who makes three cabins a week for two others each still knows those of a year ago. */
const MOST_PEOPLE = 300

const storageKey = () => `tremzor.cabins.people:${bareJid(getLocalJid())}`
const keyOf = (room: string, id: string) => `${room} ${id}`

/** Bare JIDs, whoever was met last at the end. */
const met = perAccount(() => new Map(Object.entries(recordOf(parseItem(storageKey())))))

export function noteInCabin(room: string, id: string, jid: string): void {
  const isKnown = personInCabin(room, id) === jid
  met().delete(keyOf(room, id))
  met().set(keyOf(room, id), jid)
  if (!isKnown) writeItem(storageKey(), JSON.stringify(Object.fromEntries([...met()].slice(-MOST_PEOPLE))))
}

/** Undefined for whoever was never met there. */
export function personInCabin(room: string, id: string): string | undefined {
  const jid = met().get(keyOf(room, id))
  return typeof jid === 'string' ? jid : undefined
}
