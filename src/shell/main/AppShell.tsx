import { lazy, Suspense, useEffect } from 'react'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { startDuties } from '@/shell/duties/startDuties'
import { setGuestMode, useGuestMode } from '@/core/account/guestMode'
import { GuestShell } from '@/shell/guest/GuestShell'
import { LoginScreen } from '@/shell/login/LoginScreen'
import { BootCover } from '@/shell/main/BootCover'
import { openNotifiedChats } from '@/shell/main/shellEvents'
import { useShell } from '@/shell/main/shellStore'

const loadMainWindow = () => import('@/shell/main/MainWindow')
const MainWindow = lazy(async () => ({ default: (await loadMainWindow()).MainWindow }))

/** While the user types his password, the rest of the program comes. */
function loadMainWindowSoon(): () => void {
  const timer = setTimeout(() => void loadMainWindow().catch(() => {}), 500) // a failure shows once it is needed
  return () => clearTimeout(timer)
}

/** The login screen, or the program of whoever is signed in. */
export function AppShell() {
  const account = useSession((session) => bareJid(session.jid))
  const guest = useGuestMode()
  useEffect(startDuties, [])
  useEffect(loadMainWindowSoon, [])
  useEffect(() => {
    if (account) setGuestMode(false)
  }, [account])
  if (account) return <SignedIn key={account} account={account} />
  return guest ? <GuestShell /> : <LoginScreen />
}

function SignedIn({ account }: { account: string }) {
  useEffect(() => {
    const stop = openNotifiedChats()
    return () => {
      stop?.()
      useShell.setState({ screen: 'chats' })
      useSession.getState().setActive(null)
    }
  }, [])
  return (
    <>
      <BootCover loadMainWindow={loadMainWindow} />
      <Suspense>
        <MainWindow account={account} />
      </Suspense>
    </>
  )
}
