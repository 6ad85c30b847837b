import { type ReactNode, useEffect, useState } from 'react'
import { setGuestMode } from '@/core/account/guestMode'
import { onAnnounced } from '@/core/appBus'
import { reportLocalError } from '@/core/log/errorJournal'
import { useMobileShell } from '@/core/platform/useMobileShell'
import { isServiceId, SERVICE_IDS } from '@/core/screens'
import { addBackHandler, expectBackStep } from '@/core/window/backNavigation'
import { WorkspaceBackdrop } from '@/look/backdrops/WorkspaceBackdrop'
import { Button } from '@/look/controls/Button'
import { EmptyState } from '@/look/controls/EmptyState'
import { Late } from '@/look/controls/Late'
import { type GuestScreen, guestServiceTarget } from '@/shell/guest/guestTarget'
import { loadPassport } from '@/shell/main/lateParts'
import { bottomBarTab } from '@/shell/main/screens'
import { DesktopNavigationPortal } from '@/shell/navigation/DesktopRail'
import { MobileBottomBar } from '@/shell/navigation/MobileBottomBar'
import { StatusWiring } from '@/shell/navigation/StatusWiring'
import { ServicesScreen } from '@/shell/services/ServicesScreen'
import { ServiceView } from '@/shell/services/ServiceView'
import '@/shell/main/layout.css'

const signIn = () => setGuestMode(false)
const targetOf = (id: string): GuestScreen =>
  id === 'passport' || id === 'services' ? id : guestServiceTarget(id, SERVICE_IDS)

const NeedsAccount = ({ title, text }: { title: string; text: string }) => (
  <div className="amid-sky">
    <EmptyState icon="satellite" title={title} text={text}>
      <Button kind="filled" onClick={signIn}>
        Войти в аккаунт
      </Button>
    </EmptyState>
  </div>
)

function screenOf(screen: GuestScreen, show: (screen: GuestScreen) => void): ReactNode {
  if (screen === 'services') return <ServicesScreen onOpen={(id) => show(targetOf(id))} />
  if (screen === 'passport')
    return (
      <Late
        load={loadPassport}
        props={{ displayName: 'Гость', domain: '', jid: '', onLogout: signIn }}
        onFailure={() => reportLocalError('passport', 'screen')}
      />
    )
  if (screen === 'chats')
    return (
      <NeedsAccount
        title="Чаты, Шаттл и звонки – для семьи"
        text="Они работают внутри пространства семьи. Войдите в аккаунт семьи, и они откроются здесь же."
      />
    )
  if (screen === 'link')
    return (
      <NeedsAccount
        title="Link – для аккаунта семьи"
        text="Номер, PIN и доступ без подтверждения включаются после входа."
      />
    )
  return <ServiceView key={screen} id={screen} onBack={() => show('services')} />
}

/** The program of someone without an account: the services, and what an account would open. */
export function GuestShell() {
  const [screen, setScreen] = useState<GuestScreen>('services')
  const mobile = useMobileShell()
  useEffect(
    () =>
      onAnnounced('tremzor-open-screen', (name) => {
        if (['passport', 'services', 'rooms', 'chats'].includes(name) || isServiceId(name)) setScreen(targetOf(name))
      }),
    [],
  )
  useEffect(() => {
    if (screen === 'services') return undefined
    expectBackStep()
    const toServices = () => {
      setScreen('services')
      return true
    }
    return addBackHandler(toServices, { priority: 'navigation' })
  }, [screen])

  const open = (id: string) => setScreen(targetOf(id))
  return (
    <main className="app-shell space-desk guest">
      <section className="screen-body">
        <WorkspaceBackdrop />
        {screenOf(screen, setScreen)}
      </section>
      <StatusWiring />
      {mobile ? (
        <MobileBottomBar on={bottomBarTab(screen)} unread={0} onOpen={open} />
      ) : (
        <DesktopNavigationPortal screen={screen === 'link' ? 'services' : screen} unread={0} onOpen={open} />
      )}
    </main>
  )
}
