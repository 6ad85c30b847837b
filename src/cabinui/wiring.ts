import { loadCabinBar } from '@/cabinui/bar/barDoor'
import { loadCabinAudioControls } from '@/callui/ports'
import { afterStart } from '@/core/afterStart'
import { loadPartOnPress } from '@/core/notify/showFailure'

/** Plugs the cabins' screens into the rest. */
export function wireCabinScreens(): void {
  loadCabinAudioControls.connect(
    async () => (await loadPartOnPress(import('@/cabinui/audio/CabinAudioControls'))).CabinAudioControls,
  )
  afterStart.join(loadCabinBar)
}
