import { bareJid, jidResource } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { port } from '@/core/ports'
import { referenceNow } from '@/core/window/referenceClock'
import type { OutgoingPacket } from '@/link/frames/packet'
import { releaseInOrder } from '@/link/frames/releaseInOrder'
import { sealLinkFrame } from '@/link/frames/sealFrame'
import { usableLinkClient } from '@/link/frames/usableClient'
import { getLinkPair, samePair } from '@/link/pairing/pairCache'
import { awaitReferenceClock } from '@/link/pairing/pairStore'
import { captureSession } from '@/xmpp/client/captureSession'
import { xml } from '@/xmpp/client/createXmppClient'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'

/** The session hears of packets that didn't go out. */
export const noteUnsentPacket = port((_packet: OutgoingPacket): void => {})

const inOrder = releaseInOrder()

/** Settles once every packet that was sent before is encrypted, for which it needs its pair. */
export const untilSealed = (): Promise<void> => inOrder(Promise.resolve())

/**
 * Encrypts a packet for the contact's paired device and sends it; true when it went out. Throws at once, not as a
 * rejected promise, when there is no session or no pair: callers show that.
 */
export function sendLinkPacket(to: string, packet: OutgoingPacket): Promise<boolean> {
  const { account, sameConnection } = captureSession()
  const client = usableLinkClient()
  const localJid = getLocalJid() ?? ''
  if (!account || !client || !jidResource(localJid) || bareJid(localJid) !== account) throw new Error('Нет сети')
  const pairNow = () => getLinkPair(account, bareJid(to), packet.id)
  const pair = pairNow()
  if (!pair) throw new Error('Сначала свяжите устройства в Линке')

  const mayLeave = () => packet.action === 'bye' || usableLinkClient() === client // signing out ends sessions first
  const stillCurrent = () => sameConnection() && mayLeave() && getLocalJid() === localJid && samePair(pairNow(), pair)
  const seal = async () => {
    await awaitReferenceClock()
    return stillCurrent() ? sealLinkFrame(localJid, to, { body: '', ...packet, ts: referenceNow() }) : null
  }
  const send = async () => {
    const frame = await inOrder(seal())
    if (!frame || !stillCurrent()) return false
    const noStore = xml('no-store', { xmlns: NS.HINTS })
    await client.send(xml('message', { type: 'chat', to, id: frame.id }, frame.child, noStore))
    return stillCurrent()
  }
  return send().catch((error: unknown) => {
    if (!stillCurrent()) return false
    log.warn('xmpp', 'encrypted Link packet was not sent', { action: packet.action, error })
    noteUnsentPacket(packet)
    return false
  })
}
