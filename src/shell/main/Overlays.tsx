import { CallScreens } from '@/callui/CallScreens'
import { ChatOverlays } from '@/chat/menus/ChatOverlays'
import { reportLocalError } from '@/core/log/errorJournal'
import { minimizeCall } from '@/core/ports'
import { useSettings } from '@/core/settings/settingsStore'
import { NoKeyPrompt } from '@/crypto/backup/NoKeyPrompt'
import { LinkDoor } from '@/link/window/LinkDoor'
import { Late } from '@/look/controls/Late'
import { inDialog } from '@/look/dialogs/inDialog'
import { OpenPromptDialog } from '@/look/dialogs/PromptDialog'
import { DownloadAnnouncements } from '@/media/download/DownloadAnnouncements'
import { closeGeoMap } from '@/media/location/geoLink'
import { useGeoSession } from '@/media/location/geoSession'
import { closeDomvaraMap, usePeopleMap } from '@/media/map/peopleMap'
import { MediaDownloadTraceOverlay } from '@/media/trace/MediaDownloadTraceOverlay'
import { DroppedFiles } from '@/shell/main/fileDrop'
import { loadGpsLink, loadPeopleMap, loadSettings } from '@/shell/main/lateParts'
import { goTo } from '@/shell/main/shellStore'

const noteFailure = () => reportLocalError('app', 'screen')

const PeopleMap = () =>
  usePeopleMap() && (
    <Late
      load={loadPeopleMap}
      onFailure={noteFailure}
      frame={inDialog({ roomy: true, title: 'Карта', onClose: closeDomvaraMap })}
    />
  )

const GpsLink = () =>
  useGeoSession((link) => Boolean(link?.open || link?.pendingAsk)) && (
    <Late
      load={loadGpsLink}
      onFailure={noteFailure}
      frame={inDialog({ roomy: true, title: 'Связь GPS', onClose: closeGeoMap })}
    />
  )

const closeSettings = () => useSettings.getState().setOpen(false)

const Settings = () =>
  useSettings((settings) => settings.open) && (
    <Late
      load={loadSettings}
      onFailure={noteFailure}
      frame={inDialog({ roomy: true, title: 'Параметры', onClose: closeSettings })}
    />
  )

/** Whoever is asked while he talks would find the monitors behind the window of the call. */
const openLink = () => {
  minimizeCall()
  goTo('link')
}

/** The first question comes right after the login form, which had the focus and is gone. */
const startAtChats = () =>
  void setTimeout(() => {
    if (document.activeElement === document.body)
      document.querySelector<HTMLElement>('button.chat-row')?.focus({ preventScroll: true })
  })

/** What may lie over the main window. */
export const Overlays = () => (
  <>
    <NoKeyPrompt onClosed={startAtChats} />
    <ChatOverlays />
    <DroppedFiles />
    <GpsLink />
    <PeopleMap />
    <Settings />
    <OpenPromptDialog />
    <DownloadAnnouncements />
    <MediaDownloadTraceOverlay />
    <CallScreens />
    <LinkDoor onOpenLink={openLink} />
  </>
)
