import { accountReset } from '@/core/account/accountReset'
import { afterStart } from '@/core/afterStart'
import { setRadarEnabled, syncRadarAccount } from '@/core/ports'
import { useSettings } from '@/core/settings/settingsStore'
import { SendToDevelopersButton as reportButtonSlot } from '@/media/ports'
import { wireSleep } from '@/settings/android/phoneDoor'
import { recordSessionBind } from '@/settings/check/sessionBinds'
import { SendToDevelopersButton } from '@/settings/reports/SendToDevelopersButton'
import { wireApkUpdater } from '@/settings/updates/apkDoor'
import { recordSessionBind as sessionBindSlot } from '@/xmpp/ports'

const radar = () => import('@/settings/radar/radar')

/** Plugs the settings into the rest. Their engines load with the first call, the dialog when it opens. */
export function wireSettings(): void {
  reportButtonSlot.connect(SendToDevelopersButton)
  sessionBindSlot.connect(recordSessionBind)
  wireSleep()
  wireApkUpdater()
  setRadarEnabled.connect(
    (on) =>
      void radar()
        .then((engine) => engine.setRadarEnabled(on))
        .catch(() => {}),
  )
  let radarAccount = ''
  let radarRuns = false
  const tellAccount = async () => {
    if (radarAccount) await (await radar()).syncRadarAccount(radarAccount)
  }
  syncRadarAccount.connect((account) => {
    radarAccount = account
    if (radarRuns) void tellAccount().catch(() => {})
  })
  afterStart.join(async () => {
    radarRuns = true
    await (await radar()).startRadar(useSettings.getState().radarEnabled)
    await tellAccount()
  })
  if (__WEB_SHELL__) afterStart.join(async () => (await import('@/settings/install/installPrompt')).initInstallWatch())
  accountReset.join(() => useSettings.getState().setOpen(false)) // it would spring up again over the next account
}
