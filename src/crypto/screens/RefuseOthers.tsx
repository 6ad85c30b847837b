import type { OwnDeviceRow } from '@/crypto/manager/deviceListing'
import { Button } from '@/look/controls/Button'

/** Up to so many devices are decided one by one. */
const FEW = 3

const isConfirmed = ({ trust }: OwnDeviceRow) => trust.level === 'verified'

interface RefuseOthersProps {
  devices: readonly OwnDeviceRow[]
  disabled: boolean
  onRefuse: (devices: readonly OwnDeviceRow[]) => void
}

/**
 * Refuses all other devices at once, beside a confirmed one: whoever knows the password can put hundreds on the list.
 */
export function RefuseOthers({ devices, disabled, onRefuse }: RefuseOthersProps) {
  const others = devices.filter((device) => !isConfirmed(device) && !device.refused)
  if (others.length <= FEW || !devices.some(isConfirmed)) return null
  return (
    <Button kind="danger" disabled={disabled} onClick={() => onRefuse(others)}>
      Не доверять остальным
    </Button>
  )
}
