/*
 * Writes one round of connection samples into the journal. Each sample becomes an entry that is
 * compared with the one of the same id from the round before, and the differences are noted as
 * changes. Only then are the journal's peers replaced, so the comparison still finds the old ones.
 */
import { cabinScreenState } from '@/cabinmedia/state/cabinMediaState'
import { addChange, changeJournal, forgetPeer, type Journal, peerIdOf } from '@/cabins/journal/journal'
import { type CabinDiagnosticsPeerEntry, mergePreviousPeers, sanitizePeer } from '@/cabins/journal/journalFormat'
import { observePeer } from '@/cabins/journal/peerEvents'
import type { SampledPeer } from '@/cabins/journal/takeSamples'

const isHeard = ({ sample: { kind, nick } }: SampledPeer) =>
  kind === 'voice' ? cabinScreenState().people[nick]?.mic === true : kind.endsWith('-receive')

/** The entry of a connection, with what changed at it since the last sample written down. */
function takePeer(journal: Journal, peer: SampledPeer): CabinDiagnosticsPeerEntry | undefined {
  const { sample, playback } = peer
  const id = peerIdOf(journal, sample.identity, sample.kind)
  const before = journal.snapshot.peers.find((known) => known.id === id)
  // A failure stays on the entry through later samples without one, until the connection is
  // connected. Only a failure in the sample itself is noted as a change below.
  const failure = sample.failure ?? (sample.state === 'connected' ? undefined : before?.failure)
  const entry = sanitizePeer({ ...sample, id, failure, playback })
  if (!entry) return undefined
  const { retry, retryAttempt } = sample
  if (sample.failure) addChange(journal, `${id}:failure`, sample.failure, sample.failure, 'error', id)
  if (retry) addChange(journal, `${id}:retry`, retry, `PRE_ICE_RETRY_${retry.toUpperCase()}`, 'warn', id)
  if (retryAttempt > 0)
    addChange(journal, `${id}:retry-attempt`, String(retryAttempt), 'PRE_ICE_RETRY_STARTED', 'info', id)
  observePeer(journal, entry, before, isHeard(peer))
  return entry
}

/** Takes a sample of all connections into the journal. */
export function addSamples(journal: Journal, samples: readonly SampledPeer[]): void {
  const { peers: before, previousPeers } = journal.snapshot
  const peers = samples.map((sample) => takePeer(journal, sample)).filter((entry) => entry !== undefined)
  const ids = new Set(peers.map(({ id }) => id))
  // With a and b before and b and c now, a is removed. An entry that sanitizePeer refused counts
  // as gone too.
  const removed = before.filter(({ id }) => !ids.has(id)).map((entry) => ({ ...entry, removedAt: Date.now() }))
  for (const { id } of removed) forgetPeer(journal, id)
  journal.flags.delete('sample')
  changeJournal(journal, {
    peers,
    previousPeers: mergePreviousPeers(previousPeers, removed, ids),
    unavailable: peers.some(({ media }) => media === null),
  })
}
