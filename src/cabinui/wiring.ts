/*
 * Connects the loader of the cabins' audio controls to a deferred import, and joins the cabin
 * bar's loader to what follows the start.
 */
import { loadCabinBar } from '@/cabinui/bar/barDoor'
import { loadCabinAudioControls } from '@/callui/ports'
import { afterStart } from '@/core/afterStart'
import { loadPart } from '@/core/partMissing'

/** Plugs the cabins' screens into the rest. */
export function wireCabinScreens(): void {
  loadCabinAudioControls.connect(
    async () => (await loadPart(import('@/cabinui/audio/CabinAudioControls'))).CabinAudioControls,
  )
  afterStart.join(loadCabinBar)
}
