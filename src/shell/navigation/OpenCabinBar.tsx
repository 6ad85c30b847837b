import { useCabinBar } from '@/cabinui/bar/barDoor'
import { openCabin } from '@/shell/main/shellStore'

/** The controls of the cabin that the user is in. */
export function OpenCabinBar() {
  const { Bar } = useCabinBar()
  return Bar && <Bar onOpenCabin={openCabin} />
}
