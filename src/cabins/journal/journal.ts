import { type CabinEventCode, isEventCode } from '@/cabins/journal/eventCodes'
import {
  type CabinDiagnosticsSnapshot,
  emptyCabinDiagnosticsSnapshot,
  type EventLevel,
  MOST_EVENTS,
  type PeerKind,
} from '@/cabins/journal/journalFormat'

/** When a connection's audio last moved, in one direction. */
interface TrafficMark {
  bytes?: number
  at: number
}

/** One conversation. Another one gets another record, so that late answers find out that theirs is over. */
export interface Journal {
  /** The cabin. It stays out of the snapshot. */
  readonly room: string | null
  /** Replaced as a whole. */
  snapshot: CabinDiagnosticsSnapshot
  /** Connections that are gone must not be kept alive by their number. */
  readonly ids: WeakMap<object, string>
  peerCount: number
  /** The last value of each state, so that only changes are written down. */
  readonly flags: Map<string, string>
  readonly traffic: Map<string, Record<'send' | 'receive', TrafficMark>>
  lastSample: number
}

export const newJournal = (room: string | null, change: Partial<CabinDiagnosticsSnapshot> = {}): Journal => ({
  room,
  snapshot: { ...emptyCabinDiagnosticsSnapshot(), ...change },
  ids: new WeakMap(),
  peerCount: 0,
  flags: new Map(),
  traffic: new Map(),
  lastSample: 0,
})

export function changeJournal(journal: Journal, change: Partial<CabinDiagnosticsSnapshot> = {}): void {
  journal.snapshot = { ...journal.snapshot, ...change, updatedAt: Date.now() }
}

/** A code that isn't in the list leaves no trace. */
export function addEvent(journal: Journal, code: string, level: EventLevel = 'info', peer?: string): void {
  if (!isEventCode(code)) return
  const event: { at: number; level: EventLevel; code: CabinEventCode; peer?: string } = { at: Date.now(), level, code }
  if (peer) event.peer = peer
  const events = [...journal.snapshot.events, event].slice(-MOST_EVENTS)
  journal.snapshot = { ...journal.snapshot, events }
}

/** Writes the event when the state has another value than before; the first one counts as a change. */
export function addChange(
  journal: Journal,
  state: string,
  value: string,
  code: string,
  level?: EventLevel,
  peer?: string,
): void {
  if (journal.flags.get(state) === value) return
  journal.flags.set(state, value)
  addEvent(journal, code, level, peer)
}

export function peerIdOf(journal: Journal, identity: object, kind: PeerKind): string {
  const known = journal.ids.get(identity)
  if (known) return known
  const id = `${kind}-${++journal.peerCount}`
  journal.ids.set(identity, id)
  addEvent(journal, 'PEER_ADDED', 'info', id)
  return id
}

export function forgetPeer(journal: Journal, id: string): void {
  addEvent(journal, 'PEER_REMOVED', 'info', id)
  journal.traffic.delete(id)
  for (const state of journal.flags.keys()) if (state.startsWith(`${id}:`)) journal.flags.delete(state)
}
