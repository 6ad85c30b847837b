import { ChatOverlays } from '@/chat/menus/ChatOverlays'
import { NoKeyPrompt } from '@/crypto/backup/NoKeyPrompt'
import { EmptyState } from '@/look/controls/EmptyState'
import { Dialog } from '@/look/dialogs/Dialog'
import { OpenPromptDialog } from '@/look/dialogs/PromptDialog'
import { closeDomvaraMap, usePeopleMap } from '@/media/map/peopleMap'
import { DroppedFiles } from '@/shell/main/fileDrop'

/** Where one's people are. */
function PeopleMap() {
  return (
    usePeopleMap() && (
      <Dialog title="Карта" onClose={closeDomvaraMap}>
        <EmptyState
          icon="globe"
          title="Карта ещё строится"
          text="Она откроется здесь в одном из следующих обновлений."
        />
      </Dialog>
    )
  )
}

/** What may lie over the main window. */
export const Overlays = () => (
  <>
    <NoKeyPrompt />
    <ChatOverlays />
    <DroppedFiles />
    <PeopleMap />
    <OpenPromptDialog />
  </>
)
