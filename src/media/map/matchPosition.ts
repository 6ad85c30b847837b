import { bareJid, jidResource, sameBareJid } from '@/core/jid'
import { type DomvaraPosition, isDomvaraPositionFresh } from '@/media/location/peoplePositions'

/** Somebody in a cabin, as its screen knows him. */
export interface CabinPerson {
  nick: string
  /** The real bare JID, where the cabin reveals it. */
  jid?: string
  isMe: boolean
}

const plain = (text: string) => text.trim().toLowerCase()

/** How surely a position is the person's: 3 by the account, 2 by the place in the cabin, 1 by the mere nick, 0 not. */
function rankOf(position: DomvaraPosition, person: CabinPerson, room: string | undefined, own: string): number {
  const { mine, jid, key, nick, name } = position
  const isOf = (account: string | undefined) => sameBareJid(jid, account) || plain(key) === bareJid(account)
  if (person.isMe) return mine || (own !== '' && isOf(own)) ? 3 : 0
  if (person.jid && isOf(person.jid)) return 3
  const wanted = plain(person.nick)
  if (!wanted) return 0
  const isNamed = [nick, name].some((text) => plain(text) === wanted)
  const inRoom = sameBareJid(position.room, room)
  if (inRoom && (isNamed || plain(jidResource(key)) === wanted)) return 2
  const isElsewhere = position.room !== undefined && !inRoom
  const isSomebodyElse = Boolean(person.jid && jid)
  return isNamed && !mine && !isElsewhere && !isSomebodyElse ? 1 : 0
}

/** The position that belongs to somebody in a cabin. */
export function matchOccupantPin(
  positions: readonly DomvaraPosition[],
  person: CabinPerson,
  room: string | undefined,
  own: string,
  now = Date.now(),
): DomvaraPosition | undefined {
  const matches = positions
    .map((position) => ({
      position,
      rank: rankOf(position, person, room, own),
      fresh: Number(isDomvaraPositionFresh(position, now)),
    }))
    .filter(({ rank }) => rank > 0)
  const sure = matches.filter(({ rank }) => rank > 1)
  return (sure.length > 0 ? sure : matches).toSorted(
    (a, b) => b.fresh - a.fresh || b.rank - a.rank || b.position.ts - a.position.ts,
  )[0]?.position
}
