import { IconButton } from '@/look/controls/IconButton'
import { ScreenTitle } from '@/look/controls/ScreenTitle'
import { useTresicSnapshot } from '@/cabinui/useTresicSnapshot'

/** What the section keeps, since its back steps go through it. Lists and session are read with their hooks. */
export interface CabinScreenProps {
  /** To the list; the talk goes on. */
  onBack: () => void
  /** The cabin's chat stands beside the people. */
  chatOpen: boolean
  onToggleChat: () => void
  onCloseChat: () => void
  /** Leaves the section for the whole chat. */
  onChat: () => void
}

/** The open cabin. Made anew for each cabin and account. */
export function CabinScreen({ onBack }: CabinScreenProps) {
  const { roomName } = useTresicSnapshot()
  return (
    <header>
      <IconButton icon="arrow-left" label="К списку" onClick={onBack} />
      <ScreenTitle>{roomName}</ScreenTitle>
    </header>
  )
}
