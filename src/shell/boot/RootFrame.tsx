import { Assistant } from '@/assistant/Assistant'
import { ConfirmationDialog } from '@/look/dialogs/ConfirmationDialog'
import { ErrorBoundary } from '@/shell/errors/ErrorBoundary'
import { LocalErrorsDialogHost } from '@/shell/errors/LocalErrorsDialog'
import { AppShell } from '@/shell/main/AppShell'
import { WindowChrome } from '@/shell/titlebar/WindowChrome'

/**
 * Everything on the page; never taken down. It is drawn before any port is plugged, so nothing here may be a place or
 * a hook that a higher folder brings.
 */
export function RootFrame() {
  return (
    <>
      <ErrorBoundary>
        <WindowChrome />
        <AppShell />
        <Assistant />
        <ConfirmationDialog />
      </ErrorBoundary>
      {/* Outside, so that it opens over the restart screen too. */}
      <LocalErrorsDialogHost />
    </>
  )
}
