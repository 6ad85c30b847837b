import { ConfirmationDialog } from '@/look/dialogs/ConfirmationDialog'
import { DownloadAnnouncements } from '@/media/download/DownloadAnnouncements'
import { MediaDownloadTraceOverlay } from '@/media/trace/MediaDownloadTraceOverlay'
import { ErrorBoundary } from '@/shell/errors/ErrorBoundary'
import { LocalErrorsDialogHost } from '@/shell/errors/LocalErrorsDialog'
import { AppShell } from '@/shell/main/AppShell'
import { WindowChrome } from '@/shell/titlebar/WindowChrome'

/** Everything on the page; never taken down. */
export function RootFrame() {
  return (
    <>
      <ErrorBoundary>
        <WindowChrome />
        <AppShell />
        <ConfirmationDialog />
        <DownloadAnnouncements />
        <MediaDownloadTraceOverlay />
      </ErrorBoundary>
      {/* Outside, so that it opens over the restart screen too. */}
      <LocalErrorsDialogHost />
    </>
  )
}
