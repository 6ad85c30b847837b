import { wireChats } from '@/chat/wiring'
import { wireEncryption } from '@/crypto/wiring'
import { wireMedia } from '@/media/wiring'
import { wireMessaging } from '@/xmpp/wiring'

/** The one place that shows who plugs into what. Called before anything else runs. */
export function connectPorts(): void {
  wireMessaging()
  wireEncryption()
  wireMedia()
  wireChats()
}
