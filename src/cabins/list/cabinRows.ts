/*
 * Builds the rows of the cabin list from what is known at the moment of the call. The sources are
 * merged into one map from room to name, each room is filled in with its people and its state, and
 * the rows are sorted. Nothing is kept between calls, so a change shows only when the rows are
 * built again.
 */
import { isOwnCabin } from '@/cabins/invites/inviteEnvelope'
import type { CabinRow } from '@/cabins/list/cabinListSnapshot'
import { type KnownCabins, knownCabins } from '@/cabins/list/knownCabins'
import type { MusicRoomSnapshot, MusicTrack } from '@/cabins/musicRoomSnapshot'
import { knownMusicRooms, NAMELESS_CABIN, roomInfo } from '@/cabins/rooms/cabinRooms'
import { isCreatingMusicRoom } from '@/cabins/rooms/createCabinRoom'
import { bareJid } from '@/core/jid'
import { russianOrder } from '@/core/russianOrder'
import { isCircleCabin } from '@/xmpp/rooms/roomJid'
import { myMucAffiliation } from '@/xmpp/rooms/roomState'

export function trackLabel({ title, artist }: Pick<MusicTrack, 'title' | 'artist'>): string {
  const name = title.trim() || 'Без названия'
  return artist.trim() ? `${name} – ${artist.trim()}` : name
}

/** Every cabin that the user may see, by its room; the first source that knows one names it. */
function namesByRoom({ names, circles, privateRooms }: KnownCabins, open: MusicRoomSnapshot): Map<string, string> {
  // Circles go in first, so their names win, and without the isOwnCabin check. The copy keeps the
  // store's own map unchanged.
  const cabins = new Map(circles)
  const add = (room: string, name: string) => {
    // Until a new cabin has its name it isn't shown.
    const isUnborn = name === NAMELESS_CABIN && isCreatingMusicRoom(room)
    if (!cabins.has(room) && isOwnCabin(room) && !isUnborn) cabins.set(room, name)
  }
  for (const [room, name] of names) add(room, name)
  for (const { jid, name } of knownMusicRooms()) add(jid, name)
  for (const room of privateRooms) add(room, NAMELESS_CABIN)
  const current = bareJid(open.room)
  // The open cabin is listed even if no source knows it. A circle's cabin is not, so it disappears
  // with the access to it.
  if (current && !isCircleCabin(current) && !cabins.has(current)) cabins.set(current, open.roomName || NAMELESS_CABIN)
  return cabins
}

const compareRows = (a: CabinRow, b: CabinRow) =>
  Number(b.here) - Number(a.here) || b.inVoice.length - a.inVoice.length || russianOrder.compare(a.name, b.name)

/** The open cabin first, then the liveliest, then by name. */
export function cabinRows(open: MusicRoomSnapshot): CabinRow[] {
  const known = knownCabins.getState()
  // Without a state `paused` is undefined, not false, and no song is shown.
  const song = open.state?.paused === false && open.nowPlaying ? trackLabel(open.nowPlaying.track) : undefined
  const rows = Array.from(namesByRoom(known, open), ([jid, givenName]): CabinRow => {
    const { name, joined, ...people } = roomInfo(jid, givenName)
    const { inVoice, occupants } = joined ? people : { inVoice: [], occupants: [] } // nobody tells who left since
    const here = jid === bareJid(open.room)
    // The set counts a nick once: occupants a and b with b and c in voice make 3.
    return {
      jid,
      name,
      ...(!joined && { unseen: true }),
      inVoice,
      occupants: new Set([...occupants, ...inVoice]).size,
      here,
      joining: (here && open.voice === 'joining') || known.entering.has(jid),
      ...(!isCircleCabin(jid) && myMucAffiliation(jid) === 'owner' && { mine: true }),
      ...(here && song && { playing: song }),
    }
  })
  return rows.toSorted(compareRows)
}
