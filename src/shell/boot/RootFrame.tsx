import { ConfirmationDialog } from '@/look/dialogs/ConfirmationDialog'
import { AppShell } from '@/shell/main/AppShell'
import { WindowChrome } from '@/shell/titlebar/WindowChrome'

/** Everything on the page; never taken down. */
export function RootFrame() {
  return (
    <>
      <WindowChrome />
      <AppShell />
      <ConfirmationDialog />
    </>
  )
}
