import type { OwnDeviceRow } from '@/crypto/manager/deviceListing'
import { Button } from '@/look/controls/Button'

/** So many are decided one by one. */
const FEW = 3

const isConfirmed = ({ trust }: OwnDeviceRow) => trust.level === 'verified'

interface RefuseOthersProps {
  devices: readonly OwnDeviceRow[]
  disabled: boolean
  onRefuse: (devices: readonly OwnDeviceRow[]) => void
}

/** Whoever knows the password can put hundreds of devices on a list. Beside a confirmed one, all others go at once. */
export function RefuseOthers({ devices, disabled, onRefuse }: RefuseOthersProps) {
  const others = devices.filter((device) => !isConfirmed(device) && !device.refused)
  if (others.length <= FEW || !devices.some(isConfirmed)) return null
  return (
    <Button kind="danger" disabled={disabled} onClick={() => onRefuse(others)}>
      Не доверять остальным
    </Button>
  )
}
