import { ConfirmationDialog } from '@/look/dialogs/ConfirmationDialog'
import { AppShell } from '@/shell/main/AppShell'

/** Everything on the page; never taken down. */
export function RootFrame() {
  return (
    <>
      <AppShell />
      <ConfirmationDialog />
    </>
  )
}
