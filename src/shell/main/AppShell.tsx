import { lazy, Suspense, useEffect } from 'react'
import { setGuestMode, useGuestMode } from '@/core/account/guestMode'
import { bareJid } from '@/core/jid'
import { loadPart } from '@/core/partMissing'
import { useSession } from '@/core/session/sessionStore'
import { useLockScreen } from '@/core/window/lockScreen'
import { featuresReady, loadMainWindow } from '@/shell/boot/featuresReady'
import { publishState } from '@/shell/duties/rootAttributes'
import { LoginScreen } from '@/shell/login/LoginScreen'
import { BootCover } from '@/shell/main/BootCover'
import { LoadingSplash } from '@/shell/main/LoadingSplash'
import { Reminders } from '@/shell/main/Reminders'
import { useShell } from '@/shell/main/shellStore'
import { useOverdue } from '@/shell/main/useOverdue'

const LONGEST_WAIT_MS = 8000

const MainWindow = lazy(async () => ({ default: (await loadMainWindow()).MainWindow }))

const LockScreenCall = lazy(async () => ({ default: (await import('@/shell/main/LockScreenCall')).LockScreenCall }))

const GuestShell = lazy(async () => {
  const [{ GuestShell: default_ }] = await Promise.all([loadPart(import('@/shell/guest/GuestShell')), featuresReady()])
  return { default: default_ }
})

/** The code of the main window, and the chats that this device has. */
async function mainWindowFilled(): Promise<void> {
  const { waitForLocalHistory } = await featuresReady()
  await Promise.all([loadMainWindow(), waitForLocalHistory(LONGEST_WAIT_MS)])
}

/** The login screen, or the program of whoever is signed in. */
export function AppShell() {
  const account = useSession((session) => bareJid(session.jid))
  const guest = useGuestMode()
  useEffect(publishState, [])
  useEffect(() => {
    if (account) setGuestMode(false)
  }, [account])
  if (account) return <SignedIn key={account} account={account} />
  return (
    <>
      {guest ? (
        <Suspense fallback={<GuestWaits />}>
          <GuestShell />
        </Suspense>
      ) : (
        <LoginScreen />
      )}
      <Reminders key={String(guest)} atLogin={!guest} />
    </>
  )
}

const GuestWaits = () => <LoadingSplash overdue={useOverdue()} />

function SignedIn({ account }: { account: string }) {
  const locked = useLockScreen()
  useEffect(
    () => () => {
      useShell.setState({ screen: 'chats' })
      useSession.getState().setActive(null)
    },
    [],
  )
  return (
    <>
      <BootCover until={mainWindowFilled} hidden={locked}>
        <Reminders />
      </BootCover>
      <Suspense>{locked ? <LockScreenCall /> : <MainWindow account={account} />}</Suspense>
    </>
  )
}
