import { reportLocalError } from '@/core/log/errorJournal'
import { isServiceId } from '@/core/screens'
import { WorkspaceBackdrop } from '@/look/backdrops/WorkspaceBackdrop'
import { Late } from '@/look/controls/Late'
import { leaveScreen } from '@/shell/main/backSteps'
import { ChatArea } from '@/shell/main/ChatArea'
import { loadAccountScreen } from '@/shell/main/lateParts'
import { useShell } from '@/shell/main/shellStore'
import { ServicesScreen } from '@/shell/services/ServicesScreen'
import { ServiceView } from '@/shell/services/ServiceView'

/** The large part of the main window. */
export function ScreenBody({ account }: { account: string }) {
  const screen = useShell((shell) => shell.screen)
  return (
    <section className="screen-body">
      {screen !== 'chats' && <WorkspaceBackdrop />}
      {screen === 'chats' && <ChatArea account={account} />}
      {screen === 'services' && <ServicesScreen />}
      {screen === 'passport' && (
        <Late load={loadAccountScreen} onFailure={() => reportLocalError('passport', 'screen')} />
      )}
      {(screen === 'rooms' || isServiceId(screen)) && <ServiceView key={screen} id={screen} onBack={leaveScreen} />}
    </section>
  )
}
