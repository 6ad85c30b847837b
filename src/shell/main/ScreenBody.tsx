import { jidDomain, localPart } from '@/core/jid'
import { reportLocalError } from '@/core/log/errorJournal'
import { isServiceId, type ServiceId } from '@/core/screens'
import { useSettings } from '@/core/settings/settingsStore'
import { RoomsScreen } from '@/domvara/rooms/RoomsScreen'
import { WorkspaceBackdrop } from '@/look/backdrops/WorkspaceBackdrop'
import { Late } from '@/look/controls/Late'
import { openDomvaraMap } from '@/media/map/peopleMap'
import { leaveScreen } from '@/shell/main/backSteps'
import { ChatArea } from '@/shell/main/ChatArea'
import { loadPassport, loadServices, loadServiceView } from '@/shell/main/lateParts'
import { goTo, useShell } from '@/shell/main/shellStore'

const openSettings = () => useSettings.getState().setOpen(true)
const openService = (id: ServiceId | 'rooms' | 'map') => (id === 'map' ? openDomvaraMap() : goTo(id))

const Passport = ({ account }: { account: string }) => (
  <Late
    load={loadPassport}
    props={{
      displayName: localPart(account),
      domain: jidDomain(account) ?? '',
      jid: account,
      onSettings: openSettings,
    }}
    onFailure={() => reportLocalError('passport', 'screen')}
  />
)

/** The large part of the main window. */
export function ScreenBody({ account }: { account: string }) {
  const screen = useShell((shell) => shell.screen)
  const noteFailure = () => reportLocalError('app', 'screen')
  return (
    <section className="screen-body">
      {screen !== 'chats' && <WorkspaceBackdrop />}
      {screen === 'chats' && <ChatArea account={account} />}
      {screen === 'services' && <Late load={loadServices} props={{ onOpen: openService }} onFailure={noteFailure} />}
      {screen === 'passport' && <Passport account={account} />}
      {screen === 'rooms' && (
        <RoomsScreen>
          <Late load={loadServiceView} props={{ id: screen, onBack: leaveScreen }} onFailure={noteFailure} />
        </RoomsScreen>
      )}
      {isServiceId(screen) && (
        <Late key={screen} load={loadServiceView} props={{ id: screen, onBack: leaveScreen }} onFailure={noteFailure} />
      )}
    </section>
  )
}
