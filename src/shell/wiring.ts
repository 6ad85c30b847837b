import { wireChats } from '@/chat/wiring'
import { wireEncryption } from '@/crypto/wiring'
import { wireLook } from '@/look/wiring'
import { wireMedia } from '@/media/wiring'
import { openChat } from '@/shell/main/chatNavigation'
import { openNotifiedChat } from '@/xmpp/ports'
import { wireMessaging } from '@/xmpp/wiring'

/** The one place that shows who plugs into what. Called before anything else runs. */
export function connectPorts(): void {
  wireMessaging()
  wireLook()
  wireEncryption()
  wireMedia()
  wireChats()
  openNotifiedChat.connect((peer) => openChat(peer))
}
