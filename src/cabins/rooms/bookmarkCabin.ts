import { log } from '@/core/log/logger'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { whenOnline } from '@/core/session/whenOnline'
import { captureSession } from '@/xmpp/client/captureSession'

/**
 * Tells the user's other devices of a cabin, which nobody here waits for. A lost connection only delays it, unless the
 * cabin is gone by then. Never rejects.
 */
export async function bookmarkCabin(room: string, write: () => Promise<void>): Promise<void> {
  const { sameAccount } = captureSession()
  const isWanted = () => sameAccount() && contactOf(room) !== undefined
  while (isWanted()) {
    const { sameConnection } = captureSession()
    try {
      return await write()
    } catch (error) {
      log.warn('room', 'bookmark failed', { error })
      if (sameConnection() && useSession.getState().conn === 'online') return
    }
    await whenOnline(isWanted)
  }
}
