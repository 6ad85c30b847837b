import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { detectPlatform } from '@/core/platform/detect'
import { refreshReferenceClock } from '@/core/window/referenceClock'
import { link, type LinkDevice } from '@/xmpp/ports'
import { isStaleEvent, type LiveSession } from '@/xmpp/session/liveSession'

/** Sets up the pairing of this device with those of contacts. Their messages wait for it. */
export function startLinkDevice(session: LiveSession, fullJid: string, rosterLoaded: Promise<boolean>): void {
  const device = findLinkDevice(session, fullJid)
  session.linkDevice = device
  void announceLinkDevice(session, device, rosterLoaded)
}

async function findLinkDevice(session: LiveSession, fullJid: string): Promise<LinkDevice | null> {
  const stillCurrent = () => !isStaleEvent(session, 'link-enrollment')
  try {
    link
      .initializeEnrollment(fullJid, detectPlatform() === 'desktop', stillCurrent) // messages don't wait for a slow shell
      .catch((error: unknown) => log.warn('xmpp', 'Link password setup failed', error))
    const deviceId = link.enrolledId(fullJid)
    if (!deviceId || !stillCurrent()) return null
    await Promise.all([link.loadPairs(bareJid(fullJid), deviceId), refreshReferenceClock()]) // messages hold for a minute
    return stillCurrent() ? { fullJid, deviceId } : null
  } catch (error) {
    log.warn('xmpp', 'Link device setup failed', error)
    return null
  }
}

async function announceLinkDevice(
  session: LiveSession,
  device: Promise<LinkDevice | null>,
  rosterLoaded: Promise<boolean>,
): Promise<void> {
  const [found, loaded] = await Promise.all([device, rosterLoaded])
  if (!found || !loaded || isStaleEvent(session, 'link-enrollment') || session.linkDevice !== device) return
  await link.announceCard(true).catch((error: unknown) => log.warn('xmpp', 'Link card announcement failed', error))
}
