import { syncAudioElement } from '@/domvara/player/runPlayer'
import { held } from '@/domvara/state/heldBeside'
import type { ShuttleTrack } from '@/domvara/state/records'
import { setShuttleState } from '@/domvara/state/shuttleState'

/** Keeps the file of a queued track. */
export function storeLocalTrack(meta: ShuttleTrack, blob: Blob): void {
  const older = held.localTracks.get(meta.id)
  if (older) URL.revokeObjectURL(older.url)
  held.localTracks.set(meta.id, { meta, blob, url: URL.createObjectURL(blob) })
  setShuttleState({ available: [...held.localTracks.keys()] })
  syncAudioElement()
}
