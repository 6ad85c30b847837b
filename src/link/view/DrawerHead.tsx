import type { ReactNode } from 'react'
import { IconButton } from '@/look/controls/IconButton'

/** The first line of a drawer, which ends with the button that closes it. */
export const DrawerHead = ({
  closeLabel,
  onClose,
  children,
}: {
  closeLabel: string
  onClose: () => void
  children: ReactNode
}) => (
  <div className="link-drawer-head">
    {children}
    <IconButton icon="close" label={closeLabel} onClick={onClose} />
  </div>
)
