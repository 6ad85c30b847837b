import { useState } from 'react'
import { sameBareJid } from '@/core/jid'
import { reportLocalError } from '@/core/log/errorJournal'
import { useMobileShell } from '@/core/platform/useMobileShell'
import { useSession } from '@/core/session/sessionStore'
import { Late } from '@/look/controls/Late'
import { useInstallOffer } from '@/settings/install/installOffer'
import { isIos, isStandalone } from '@/settings/install/installPlace'
import { readinessDismissed } from '@/settings/readiness/dismissal'
import { useShell } from '@/shell/main/shellStore'

const loadInstall = async () => (await import('@/settings/install/InstallBanner')).InstallBanner
const loadReadiness = async () => (await import('@/settings/readiness/StartupReadiness')).StartupReadiness

const noteFailure = () => reportLocalError('app', 'screen')
const unseen = () => null

/** What the device still lacks: permissions, or on the web page its place on a phone's home screen. */
export function Reminders({ atLogin = false }) {
  const mobile = useMobileShell()
  const inList = useShell(({ screen }) => screen === 'chats')
  const inChat = useSession(({ activeJid }) => activeJid !== null)
  const isAlone = useSession(({ contacts, jid }) => contacts.every((one) => sameBareJid(one.jid, jid)))
  // In a list without anybody they would cover the buttons that it begins with, on a computer too.
  // A phone has room for them above the list alone: elsewhere they cover the newest texts, or a cabin's microphone.
  const inTheWay = !atLogin && (isAlone || (mobile && (!inList || inChat)))
  const offered = useInstallOffer()
  const [isDue] = useState(() => (__WEB_SHELL__ ? isIos() || isStandalone() : !readinessDismissed()))
  const load = __WEB_SHELL__ ? loadInstall : loadReadiness
  return (
    (isDue || offered) && !inTheWay && <Late load={load} props={{ atLogin }} onFailure={noteFailure} frame={unseen} />
  )
}
