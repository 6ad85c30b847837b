import type { CabinDiagnosticsPeerEntry, CabinDiagnosticsSnapshot } from '@/cabins/journal/journalFormat'

/** How the voices of a cabin reach each other. */
export interface CabinTransport {
  transport: 'connected' | 'failed' | 'pending' | 'unknown'
  /** The microphone is on, but nobody gets its sound. */
  missingLocalTrack: boolean
  playbackBlocked: boolean
}

/** Older measurements tell nothing of now. */
const FRESH_MS = 7000

const isConnected = ({ state, media }: CabinDiagnosticsPeerEntry) =>
  state === 'connected' || media?.connection === 'connected'
const hasFailed = ({ state, media }: CabinDiagnosticsPeerEntry) => state === 'failed' || media?.ice === 'failed'
const isOnItsWay = ({ state, signaling, media }: CabinDiagnosticsPeerEntry) =>
  state === 'new' ||
  state === 'connecting' ||
  (state !== 'failed' && (signaling === 'pending' || media?.ice === 'checking'))

function isSilent({ playback, remoteAudio }: CabinDiagnosticsPeerEntry): boolean {
  if (!playback?.present) return false
  return playback.errorCode !== null || (playback.paused && (remoteAudio?.live ?? 0) > 0)
}

export function cabinVoiceTransport(snapshot: CabinDiagnosticsSnapshot | null, now: number): CabinTransport {
  const since = snapshot?.events.findLast(({ code }) => code === 'VOICE_ON')?.at ?? snapshot?.startedAt ?? 0
  const voices = snapshot?.active && snapshot.voice === 'on' ? snapshot.peers : []
  const fresh = voices.filter(({ kind, media }) => {
    const sampledAt = media?.sampledAt ?? Number.NaN
    return kind === 'voice' && sampledAt >= since && sampledAt <= now && now - sampledAt <= FRESH_MS
  })
  const connected = fresh.filter(isConnected)
  const all = (test: (peer: CabinDiagnosticsPeerEntry) => boolean) => fresh.length > 0 && fresh.every(test)
  return {
    transport: connected.length > 0 ? 'connected' : all(hasFailed) ? 'failed' : all(isOnItsWay) ? 'pending' : 'unknown',
    missingLocalTrack: connected.length > 0 && connected.every(({ localAudio }) => localAudio?.live === 0),
    playbackBlocked: connected.length > 0 && connected.every(isSilent),
  }
}
