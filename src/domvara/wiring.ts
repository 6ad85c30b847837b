import { lazy } from 'react'
import '@/domvara/state/registers'
import '@/domvara/state/shuttleState'

/**
 * The household's rooms sleep: there are their record and their registers, and nobody plugs into their ports. The two
 * screens are made known, so that they are built and checked like all others, and let go: nothing loads them. This
 * must happen in here, for the build leaves out what a file calls at its top and nobody uses.
 */
export function wireDomvara(): void {
  lazy(async () => ({ default: (await import('@/domvara/screen/ShuttleScreen')).ShuttleScreen }))
  lazy(async () => ({ default: (await import('@/domvara/bar/InRoomBar')).InRoomBar }))
}
