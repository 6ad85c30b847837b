import { OpenChatView } from '@/chat/open/OpenChatView'
import { useSession } from '@/core/session/sessionStore'
import { EmptyState } from '@/look/controls/EmptyState'
import { AccountScreen } from '@/shell/main/AccountScreen'
import { closeChat } from '@/shell/main/chatNavigation'
import { openOmemoDevices } from '@/chat/menus/ContactDevices'
import { backTarget, isServiceId } from '@/shell/main/screens'
import { showScreen, useShell } from '@/shell/main/shellStore'
import { ServicesScreen } from '@/shell/services/ServicesScreen'
import { ServiceView } from '@/shell/services/ServiceView'

const goBack = () => {
  const { screen, previousScreen } = useShell.getState()
  showScreen(backTarget(screen, previousScreen) ?? 'services')
}

/** The large part of the main window. */
export function ScreenBody({ account }: { account: string }) {
  const screen = useShell((shell) => shell.screen)
  return (
    <section className="screen-body">
      {screen === 'chats' && <OpenChat account={account} />}
      {screen === 'services' && <ServicesScreen />}
      {screen === 'passport' && <AccountScreen account={account} />}
      {(screen === 'rooms' || isServiceId(screen)) && <ServiceView key={screen} id={screen} onBack={goBack} />}
    </section>
  )
}

function OpenChat({ account }: { account: string }) {
  const active = useSession((session) => session.contacts.find((contact) => contact.jid === session.activeJid))
  if (active)
    return <OpenChatView account={account} contact={active} onBack={closeChat} onTrustRequired={openOmemoDevices} />
  return <EmptyState icon="satellite" title="Tremzor" text="Выберите диалог слева" />
}
