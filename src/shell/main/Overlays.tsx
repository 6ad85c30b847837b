import { ChatOverlays } from '@/chat/menus/ChatOverlays'
import { reportLocalError } from '@/core/log/errorJournal'
import { useSettings } from '@/core/settings/settingsStore'
import { NoKeyPrompt } from '@/crypto/backup/NoKeyPrompt'
import { Late } from '@/look/controls/Late'
import { Dialog } from '@/look/dialogs/Dialog'
import { OpenPromptDialog } from '@/look/dialogs/PromptDialog'
import { DownloadAnnouncements } from '@/media/download/DownloadAnnouncements'
import { GpsLinkOverlay } from '@/media/map/GpsLinkOverlay'
import { OwnPeopleMap } from '@/media/map/OwnPeopleMap'
import { usePeopleMap } from '@/media/map/peopleMap'
import { MediaDownloadTraceOverlay } from '@/media/trace/MediaDownloadTraceOverlay'
import { DroppedFiles } from '@/shell/main/fileDrop'
import { loadTrustPane } from '@/shell/main/lateParts'

/** Where one's people are. */
const PeopleMap = () => usePeopleMap() && <OwnPeopleMap variant="overlay" />

/** The one section of the settings that people need to write to each other: they compare fingerprints there. */
function EncryptionSettings() {
  const shown = useSettings((settings) => settings.open && settings.section === 'encryption')
  return (
    shown && (
      <Dialog wide focusClose title="Настройки" onClose={() => useSettings.getState().setOpen(false)}>
        <Late load={loadTrustPane} onFailure={() => reportLocalError('app', 'screen')} />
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
    <GpsLinkOverlay />
    <PeopleMap />
    <EncryptionSettings />
    <OpenPromptDialog />
    <DownloadAnnouncements />
    <MediaDownloadTraceOverlay />
  </>
)
