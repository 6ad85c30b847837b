import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { bareJid } from '@/core/jid'
import { type Contact, isRosterContact } from '@/core/session/contact'
import { type DomvaraPosition, isDomvaraPositionFresh } from '@/media/location/peoplePositions'
import { type CabinPerson, matchOccupantPin } from '@/media/map/matchPosition'

/** One line of the list beside the map. */
export interface PeopleEntry {
  key: string
  name: string
  pin?: DomvaraPosition
  /** His place is known now. */
  on: boolean
}

interface Known {
  positions: readonly DomvaraPosition[]
  /** The user's own bare JID; empty while nobody is signed in. */
  own: string
  now: number
}

/** Everybody once, under the nick that his device sends. */
function withoutRepeats(entries: readonly Omit<PeopleEntry, 'on'>[], now: number): PeopleEntry[] {
  const byKey = new Map<string, PeopleEntry>()
  for (const { key, name, pin } of entries)
    if (key && !byKey.has(key))
      byKey.set(key, { key, name: pin?.nick || name, pin, on: pin !== undefined && isDomvaraPositionFresh(pin, now) })
  return [...byKey.values()]
}

export const cabinEntries = (
  people: readonly CabinPerson[],
  room: string | undefined,
  { positions, own, now }: Known,
): PeopleEntry[] =>
  withoutRepeats(
    people.map((person) => {
      const pin = matchOccupantPin(positions, person, room, own, now)
      return { key: pin?.key || bareJid(person.jid) || person.nick, name: person.isMe ? 'Вы' : person.nick, pin }
    }),
    now,
  )

/** The user, his contacts, and whoever else is on the map. */
export function contactEntries(contacts: readonly Contact[], { positions, own, now }: Known): PeopleEntry[] {
  /** A contact may be seen from a cabin alone. */
  const pinOf = (jid: string) => {
    const direct = positions.find((pin) => pin.jid === jid || pin.key === jid)
    if (direct && isDomvaraPositionFresh(direct, now)) return direct
    return positions.find((pin) => pin.person === jid && isDomvaraPositionFresh(pin, now)) ?? direct
  }
  const { displayName } = useChatPrefs.getState()
  const people = contacts.filter((contact) => isRosterContact(contact) && contact.jid !== own)
  const listed = new Set([own, ...people.map(({ jid }) => jid)])
  return withoutRepeats(
    [
      { key: own || 'я', name: 'Вы', pin: positions.find(({ mine }) => mine) ?? (own ? pinOf(own) : undefined) },
      ...people.map((person) => ({ key: person.jid, name: displayName(person), pin: pinOf(person.jid) })),
      ...positions
        .filter(({ mine, person }) => !mine && !(person && listed.has(person)))
        .map((pin) => ({ key: pin.key, name: pin.name, pin })),
    ],
    now,
  )
}
