import type { CabinDiagnosticsPeerEntry, EventLevel } from '@/cabins/journal/journalFormat'
import { addChange, addEvent, type Journal } from '@/cabins/journal/journal'

const IDLE_MS = 9000

const LEVELS: Partial<Record<string, EventLevel>> = { failed: 'error', disconnected: 'warn' }

type Peer = CabinDiagnosticsPeerEntry

/** Sound leaves here only from tracks that are switched on and have something to say. */
const isSending = ({ kind, localAudio }: Peer, micOn: boolean) =>
  (localAudio?.enabled ?? 0) > (localAudio?.muted ?? 0) && (kind !== 'voice' || micOn)

function observeTraffic(journal: Journal, peer: Peer, before: Peer | undefined, isHeard: boolean): void {
  const { id, media } = peer
  const now = Date.now()
  const marks = journal.traffic.get(id) ?? { send: { at: now }, receive: { at: now } }
  journal.traffic.set(id, marks)
  const isSameSeries = media?.sampledFor !== undefined && before?.media?.sampledFor === media.sampledFor
  const { micOn, deafened } = journal.snapshot
  for (const [direction, bytes, isExpected] of [
    ['send', media?.audioSent.bytes, isSending(peer, micOn)],
    ['receive', media?.audioReceived.bytes, isHeard && !deafened],
  ] as const) {
    const mark = marks[direction]
    const [state, name] = [`${id}:${direction}`, `AUDIO_${direction.toUpperCase()}`]
    const last = mark.bytes
    mark.bytes = bytes
    if (bytes === undefined || !isSameSeries) {
      mark.at = now
      continue
    }
    if (last !== undefined && bytes < last) {
      mark.at = now
      addEvent(journal, 'AUDIO_COUNTER_RESET', 'info', id)
    } else if (last !== undefined && bytes > last) {
      mark.at = now
      addChange(journal, state, 'moving', `${name}_STARTED`, 'info', id)
    }
    if (!isExpected || peer.state !== 'connected') mark.at = now
    else if (bytes === last && now - mark.at >= IDLE_MS) addChange(journal, state, 'idle', `${name}_IDLE`, 'warn', id)
  }
}

function observePlayback(journal: Journal, peer: Peer, before: Peer | undefined): void {
  const { id, playback, media } = peer
  if (!playback) return
  const state = `${id}:playback`
  if (!playback.present) return addChange(journal, state, 'missing', 'PLAYBACK_UNAVAILABLE', 'warn', id)
  const { paused, muted, volume, readyState, errorCode, currentTime } = playback
  const [bytes, earlier] = [media?.audioReceived.bytes, before?.media?.audioReceived.bytes]
  const isArriving = bytes !== undefined && earlier !== undefined && bytes > earlier
  const isAudible = !muted && volume > 0
  if (isArriving && isAudible && (paused || readyState < 2 || errorCode !== null))
    addChange(journal, state, 'blocked', 'PLAYBACK_BLOCKED', 'warn', id)
  else if (before?.playback && currentTime > before.playback.currentTime && !paused && isAudible)
    addChange(journal, state, 'ready', 'PLAYBACK_READY', 'info', id)
}

/** Writes down what changed at a connection since its last sample. `isHeard`: its other side should be sounding. */
export function observePeer(journal: Journal, peer: Peer, before: Peer | undefined, isHeard: boolean): void {
  const { id, state, signaling, media } = peer
  const note = (what: string, value: string, level?: EventLevel, name = what.toUpperCase()) =>
    addChange(journal, `${id}:${what}`, value, `${name}_${value.toUpperCase()}`, level, id)
  note('connection', state, LEVELS[state], 'PEER')
  note('signaling', signaling)
  note('stats', media ? 'available' : 'unavailable', media ? 'info' : 'warn')
  const ice = { checking: 'connecting', completed: 'connected' }[media?.ice as string] ?? media?.ice ?? 'unavailable'
  note('ice', ice, LEVELS[ice])
  const dtls = media?.dtls ?? 'unavailable'
  note('dtls', dtls, dtls === 'failed' ? 'error' : 'info')
  if (!media) return
  observeTraffic(journal, peer, before, isHeard)
  observePlayback(journal, peer, before)
}
