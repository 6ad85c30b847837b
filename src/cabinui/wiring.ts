import { loadCabinAudioControls } from '@/callui/ports'

/** Plugs the cabins' screens into the rest. */
export function wireCabinScreens(): void {
  loadCabinAudioControls.connect(async () => (await import('@/cabinui/audio/CabinAudioControls')).CabinAudioControls)
}
