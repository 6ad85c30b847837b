import type { CabinListSnapshot } from '@/cabins/list/cabinListSnapshot'
import { cabinRows } from '@/cabins/list/cabinRows'
import { knownCabins } from '@/cabins/list/knownCabins'
import { NO_CABIN } from '@/cabins/musicRoomSnapshot'
import { cabinSession } from '@/cabins/ports'
import { perAccountStore } from '@/core/account/perAccount'
import { sameItems } from '@/core/sameItems'
import { sameData } from '@/core/session/contactList'

/** The cabins, and what the open one is doing. `watchCabins` keeps it up to date. */
export const useCabinSnapshot = perAccountStore<CabinListSnapshot>(() => {
  const { voice, micOn, deafened, ptt, notice, error } = NO_CABIN
  const open = { current: null, voice, isVoiceBroken: false, micOn, deafened, ptt, notice, error }
  return { rows: [], ...open, creating: false, loaded: false, groupRevision: 0 }
})

/** Rows that say the same stay the same objects, so that only the others are drawn anew. */
export function updateCabinSnapshot(): void {
  const before = useCabinSnapshot.getState()
  const open = cabinSession.snapshot()
  const { creating, loaded, circlesRevision } = knownCabins.getState()
  const old = new Map(before.rows.map((row) => [row.jid, row]))
  const rows = cabinRows(open).map((row) => {
    const known = old.get(row.jid)
    return known && sameData(known, row) ? known : row
  })
  const isSameList = sameItems(rows, before.rows)
  const { room: current, voice, voiceLink, micOn, deafened, ptt, notice, error } = open
  const isVoiceBroken = voiceLink === 'reconnecting' || voiceLink === 'lost'
  const session = { current, voice, isVoiceBroken, micOn, deafened, ptt, notice, error }
  const now = { ...session, creating, loaded, groupRevision: circlesRevision }
  if (isSameList && sameData({ ...now, rows: before.rows }, before)) return
  useCabinSnapshot.setState({ ...now, rows: isSameList ? before.rows : rows }, true)
}
