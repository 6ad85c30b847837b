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
import { openChat } from '@/shell/main/chatNavigation'
import { openNotifiedChat } from '@/xmpp/ports'

/**
 * The one place that shows who plugs into what, highest folder first: whoever knows a special case joins a list
 * before whoever takes the general one.
 */
export function connectPorts(): void {
  openNotifiedChat.connect((peer) => openChat(peer))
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
