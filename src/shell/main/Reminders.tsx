import { useState } from 'react'
import { reportLocalError } from '@/core/log/errorJournal'
import { Late } from '@/look/controls/Late'
import { isIos, isStandalone } from '@/settings/install/installPlace'
import { readinessDismissed } from '@/settings/readiness/dismissal'

const loadInstall = async () => (await import('@/settings/install/InstallBanner')).InstallBanner
const loadReadiness = async () => (await import('@/settings/readiness/StartupReadiness')).StartupReadiness

const noteFailure = () => reportLocalError('app', 'screen')
const unseen = () => null

/** What the device still lacks: permissions, or on the web page its place on a phone's home screen. */
export function Reminders({ atLogin = false }) {
  const [isDue] = useState(() => (__WEB_SHELL__ ? isIos() || isStandalone() : !readinessDismissed()))
  const load = __WEB_SHELL__ ? loadInstall : loadReadiness
  return isDue && <Late load={load} props={{ atLogin }} onFailure={noteFailure} frame={unseen} />
}
