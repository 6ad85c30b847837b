import type { ReactNode } from 'react'
import { CallScreens } from '@/callui/CallScreens'
import { ChatOverlays } from '@/chat/menus/ChatOverlays'
import { reportLocalError } from '@/core/log/errorJournal'
import { useSettings } from '@/core/settings/settingsStore'
import { NoKeyPrompt } from '@/crypto/backup/NoKeyPrompt'
import { LinkDoor } from '@/link/window/LinkDoor'
import { Late } from '@/look/controls/Late'
import { Dialog } from '@/look/dialogs/Dialog'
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

const inDialog = (title: string, onClose: () => void) => (words: ReactNode) => (
  <Dialog roomy title={title} onClose={onClose}>
    {words}
  </Dialog>
)

const PeopleMap = () =>
  usePeopleMap() && <Late load={loadPeopleMap} onFailure={noteFailure} frame={inDialog('Карта', closeDomvaraMap)} />

const GpsLink = () =>
  useGeoSession((link) => Boolean(link?.open || link?.pendingAsk)) && (
    <Late load={loadGpsLink} onFailure={noteFailure} frame={inDialog('Связь GPS', closeGeoMap)} />
  )

const closeSettings = () => useSettings.getState().setOpen(false)

const Settings = () =>
  useSettings((settings) => settings.open) && (
    <Late load={loadSettings} onFailure={noteFailure} frame={inDialog('Параметры', closeSettings)} />
  )

const openLink = () => goTo('link')

/** What may lie over the main window. */
export const Overlays = () => (
  <>
    <NoKeyPrompt />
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
