import { useCabinBar } from '@/cabinui/bar/barDoor'
import { openCabin } from '@/shell/main/shellStore'

/** The controls of the cabin that the user is in. A phone has no room to show them twice. */
export function OpenCabinBar({ onPhone }: { onPhone?: boolean }) {
  const { Bar, atCabin } = useCabinBar()
  return Bar && !(onPhone && atCabin) && <Bar onOpenCabin={openCabin} />
}
