import { useEffect } from 'react'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { unlockAudioOnGestures } from '@/shell/duties/unlockAudio'
import { LoginScreen } from '@/shell/login/LoginScreen'
import { takeBackSteps } from '@/shell/main/backSteps'
import { MainLayout } from '@/shell/main/MainLayout'
import { Overlays } from '@/shell/main/Overlays'
import { listenToShellEvents } from '@/shell/main/shellEvents'
import { useShell } from '@/shell/main/shellStore'

/** The login screen, or the program of whoever is signed in. */
export function AppShell() {
  const account = useSession((session) => bareJid(session.jid))
  const online = useSession((session) => session.conn === 'online')
  useEffect(listenToShellEvents, [])
  useEffect(takeBackSteps, [])
  useEffect(() => {
    if (!account) useShell.setState({ screen: 'chats' })
  }, [account])
  useEffect(() => (online ? unlockAudioOnGestures() : undefined), [online])
  if (!account) return <LoginScreen />
  return (
    <>
      <MainLayout account={account} />
      <Overlays />
    </>
  )
}
