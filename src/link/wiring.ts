import { afterStart } from '@/core/afterStart'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { wait } from '@/core/wait'
import { enrolledLinkId, loadEnrollment } from '@/link/device/enrollment'
import type { engine as Engine } from '@/link/engine'
import { isPairedLinkMessage } from '@/link/frames/pairedMessage'
import { retireLinkClient } from '@/link/frames/usableClient'
import { loadLinkSurfaces } from '@/link/window/LinkDoor'
import { loadAhead } from '@/look/controls/Late'
import { link } from '@/xmpp/ports'

let loaded: typeof Engine | undefined

/** The engine, which the first load leaves out. Nothing runs before it is there, so nothing has to end. */
const loadEngine = async (): Promise<typeof Engine> => (loaded ??= (await import('@/link/engine')).engine)

/** In the tray, a computer that people enter by password never shows its chats. */
const LONGEST_START_MS = 10_000
let noteChats = () => {}
const chatsShown = new Promise<void>((resolve) => (noteChats = resolve))

/** Packets that come before wait for it. */
async function loadPairs(account: string, deviceId: string): Promise<void> {
  await Promise.race([chatsShown, wait(LONGEST_START_MS)])
  const engine = await loadEngine()
  await engine.loadLinkPairs(account, deviceId).catch((error: unknown) => log.warn('link', 'pairs not read', error))
}

/** Only a computer has a password. */
async function initializeEnrollment(fullJid: string, desktop: boolean, isCurrent: () => boolean): Promise<void> {
  if (!isCurrent()) return
  loadEnrollment(bareJid(fullJid))
  if (!desktop) return
  const { initializeLinkEnrollment } = await import('@/link/device/computerPassword')
  await initializeLinkEnrollment(fullJid, true, isCurrent)
}

/** Plugs remote desktop into the rest. */
export function wireLink(): void {
  afterStart.join(noteChats)
  afterStart.join(() => loadAhead(loadLinkSurfaces))
  link.isPairedMessage.connect(isPairedLinkMessage)
  link.enrolledId.connect(enrolledLinkId)
  link.initializeEnrollment.connect(initializeEnrollment)
  link.loadPairs.connect(loadPairs)
  link.announceCard.connect(async (force) => (await loadEngine()).announceLinkCard(force))
  link.openFrame.connect(async (...frame) => (await loadEngine()).openLinkFrame(...frame))
  link.handlePacket.connect((packet) => loaded?.handleLinkPacket(packet) ?? false)
  link.retireAccount.connect(() => {
    loaded?.endLinkSession() // whoever is in it hears of that
    retireLinkClient()
    loaded?.resetLink()
  })
}
