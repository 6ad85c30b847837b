import { Button } from '@/look/controls/Button'
import { EmptyState } from '@/look/controls/EmptyState'
import { WorkspaceBackdrop } from '@/look/backdrops/WorkspaceBackdrop'
import { setGuestMode } from '@/core/account/guestMode'
import { StatusWiring } from '@/shell/navigation/StatusWiring'
import '@/shell/main/layout.css'

/** The program of someone without an account. */
export const GuestShell = () => (
  <main className="app-shell guest">
    <StatusWiring />
    <WorkspaceBackdrop />
    <div className="amid-sky">
      <EmptyState
        icon="satellite"
        title="Чаты, Шаттл и звонки – для семьи"
        text="Они работают внутри пространства семьи. Войдите в аккаунт семьи, и они откроются здесь же."
      >
        <Button kind="filled" onClick={() => setGuestMode(false)}>
          Войти в аккаунт
        </Button>
      </EmptyState>
    </div>
  </main>
)
