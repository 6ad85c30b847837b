import { wireAssistant } from '@/assistant/wiring'
import { wireCabinMedia } from '@/cabinmedia/wiring'
import { wireCabinScreens } from '@/cabinui/wiring'
import { wireCabins } from '@/cabins/wiring'
import { wireCallScreens } from '@/callui/wiring'
import { wireCalls } from '@/calls/wiring'
import { wireChats } from '@/chat/wiring'
import { wireDomvara } from '@/domvara/wiring'
import { wireEncryption } from '@/crypto/wiring'
import { wireLink } from '@/link/wiring'
import { wireLook } from '@/look/wiring'
import { wireMedia } from '@/media/wiring'
import { wireMessaging } from '@/xmpp/wiring'
import { wireMusic } from '@/music/wiring'
import { wireNotes } from '@/notes/wiring'
import { wirePassport } from '@/passport/wiring'
import { wireSettings } from '@/settings/wiring'
import { afterStart } from '@/core/afterStart'
import { startApkUpdater } from '@/core/ports'
import { flushOmemoNow } from '@/crypto/keys/snapshotFlush'
import { notesVault } from '@/crypto/notesPorts'
import { startAvatarSync } from '@/look/avatars/avatarSync'
import { startDuties } from '@/shell/duties/startDuties'
import { latePartsAhead } from '@/shell/main/lateParts'
import { showNotifiedChat } from '@/shell/main/chatNavigation'
import { flushLocalHistoryNow, initLocalHistory } from '@/xmpp/history/localHistory'
import { getTextOutbox } from '@/xmpp/outbox/appTextOutbox'
import { openNotifiedChat } from '@/xmpp/ports'
import { followSignOuts } from '@/xmpp/session/closeSession'

/* Everything behind the login form. `featuresReady` loads it, and nobody else may. */

export { waitForLocalHistory } from '@/xmpp/history/localHistory'
export { connectXmpp } from '@/xmpp/session/connect'

/**
 * The one place that shows who plugs into what, highest folder first: whoever knows a special case joins a list
 * before whoever takes the general one.
 */
export function connectPorts(): void {
  openNotifiedChat.connect(showNotifiedChat)
  for (const load of latePartsAhead) afterStart.join(load)
  wireDomvara()
  wireAssistant()
  wirePassport()
  wireSettings()
  wireNotes()
  wireLink()
  wireCabinScreens()
  wireMusic()
  wireCabins()
  wireCallScreens()
  wireCabinMedia()
  wireCalls()
  wireChats()
  wireMedia()
  wireEncryption()
  wireLook()
  wireMessaging()
}

/** What goes on from now on for whoever signs in. */
export function followSession(): void {
  initLocalHistory()
  startAvatarSync()
  getTextOutbox()
  startDuties()
  startApkUpdater()
  followSignOuts()
}

/** Writes what isn't written yet: the program ends. */
export const flushAccount = (): Promise<unknown> =>
  Promise.allSettled([notesVault.flushZozazudNow(), flushLocalHistoryNow(), flushOmemoNow()])
