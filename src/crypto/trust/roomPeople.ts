import { keptItems } from '@/core/decisionCopy'
import { bareJid } from '@/core/jid'
import { parseJson, recordOf } from '@/core/json'
import { signal } from '@/core/signal'
import { isBareJid, loadRoomRecipients, MAX_READERS, saveRoomRecipients } from '@/crypto/trust/roomRecipients'

/*
 * Who belongs to a room: whoever wrote or read there. Groups have no lists of their members, and without this record
 * nobody would know of those who are away.
 */

/** What is kept beside the list of the allowed: "met" people wait for a decision, "gone" ones were put out. */
const WORDS = ['refused', 'met', 'gone'] as const
type Word = (typeof WORDS)[number]
type Others = Map<string, Word>

const PREFIX = 'tremzor.omemo.roomPeople.v1:'
const storageKey = (account: string, room: string) => `${PREFIX}${bareJid(account)}:${bareJid(room)}`

/** Told when somebody was met or put out; decisions are announced with the allowed people. */
export const roomPeopleChanged = signal()

const items = keptItems('tremzor.omemo.roomPeople', PREFIX, () => roomPeopleChanged.tell())

function readPeople(record: unknown): Others {
  const people: Others = new Map()
  for (const [jid, word] of Object.entries(recordOf(record)))
    if (isBareJid(jid) && WORDS.includes(word as Word)) people.set(jid, word as Word)
  return people
}

const loadOthers = (account: string, room: string): Others =>
  readPeople(parseJson(items.read(storageKey(account, room)) ?? ''))

/** A "no" always stays. Of the others the first go where strangers flood a group that throws nobody out. */
function store(account: string, room: string, people: Others): void {
  for (const word of ['met', 'gone']) {
    const such = [...people.keys()].filter((jid) => people.get(jid) === word)
    for (const jid of such.slice(0, Math.max(0, such.length - MAX_READERS))) people.delete(jid)
  }
  items.write(storageKey(account, room), JSON.stringify(Object.fromEntries(people)))
}

/** Everybody who belongs to the room, away or not, with what the user said about him. */
export function roomPeople(account: string, room: string): ReadonlyMap<string, 'allowed' | 'refused' | 'met'> {
  const people = new Map<string, 'allowed' | 'refused' | 'met'>()
  for (const [jid, word] of loadOthers(account, room)) if (word !== 'gone') people.set(jid, word)
  for (const jid of loadRoomRecipients(account, room)) people.set(jid, 'allowed')
  people.delete(bareJid(account))
  return people
}

/** Somebody wrote or read in the room. Of old texts nobody knows whether their author was put out since. */
export function meetInRoom(account: string, room: string, jid: string, { isOld = false } = {}): void {
  const person = bareJid(jid)
  if (!isBareJid(person) || roomPeople(account, room).has(person) || person === bareJid(account)) return
  const others = loadOthers(account, room)
  if (isOld && others.has(person)) return
  store(account, room, others.set(person, 'met'))
  roomPeopleChanged.tell()
}

/** Encrypts nothing more for these people, and doesn't ask about them again. */
export function refuseInRoom(account: string, room: string, jids: readonly string[]): void {
  const refused = jids.map(bareJid)
  const others = loadOthers(account, room)
  for (const jid of refused) others.set(jid, 'refused')
  store(account, room, others)
  const allowed = loadRoomRecipients(account, room)
  saveRoomRecipients(
    account,
    room,
    allowed.filter((jid) => !refused.includes(jid)),
  )
}

/** The room put these people out. Who may come back finds a "no" as it was. */
export function forgetInRoom(account: string, room: string, jids: readonly string[]): void {
  const known = roomPeople(account, room)
  const gone = jids.map(bareJid).filter((jid) => known.get(jid) !== 'refused')
  const others = loadOthers(account, room)
  if (gone.some((jid) => others.get(jid) !== 'gone')) {
    for (const jid of gone) others.set(jid, 'gone')
    store(account, room, others)
    roomPeopleChanged.tell()
  }
  const allowed = loadRoomRecipients(account, room)
  const left = allowed.filter((jid) => !gone.includes(jid))
  if (left.length < allowed.length) saveRoomRecipients(account, room, left)
}

/** For another device of the account, or a later one. Whom it allows, the user says there. */
export const peopleToHandOver = (account: string, room: string): Record<string, Word> => ({
  ...Object.fromEntries(loadOthers(account, room)),
  ...Object.fromEntries(loadRoomRecipients(account, room).map((jid) => [jid, 'met'] as const)),
})

/** Takes what another device handed over. Its "no" holds at once, unless it is older than what was allowed here. */
export function takeRoomPeople(account: string, room: string, record: unknown, { isOld = false } = {}): void {
  const known = roomPeople(account, room)
  const saying = (wanted: Word) => [...readPeople(record)].flatMap(([jid, word]) => (word === wanted ? [jid] : []))
  for (const jid of saying('met')) meetInRoom(account, room, jid, { isOld: true })
  const gone = saying('gone').filter((jid) => !known.has(jid))
  if (gone.length > 0) forgetInRoom(account, room, gone)
  const refused = saying('refused').filter((jid) => !isOld || known.get(jid) !== 'allowed')
  if (refused.length > 0) refuseInRoom(account, room, refused)
}
