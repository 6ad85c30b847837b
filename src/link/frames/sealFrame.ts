import { type Bytes, toBase64Url } from '@/core/bytes'
import { bareJid } from '@/core/jid'
import { referenceNow } from '@/core/window/referenceClock'
import { randomBytes } from '@/link/device/deviceNumber'
import { buildLinkElement, type LinkPacket, parseLinkElement } from '@/link/frames/packet'
import { newFrameId, PAIRED_LINK_NS } from '@/link/frames/pairedMessage'
import { compactJson } from '@/link/pairing/derivePair'
import { isLinkAddress, linkPairScope } from '@/link/pairing/pairScope'
import { readLinkPairRecord } from '@/link/pairing/pairStore'
import { type Element, xml } from '@/xmpp/client/createXmppClient'

export const MAX_FRAME_BYTES = 64_000
export const IV_BYTES = 12

/** What a frame is bound to: it opens in no other message and between no other devices. */
export const pairedLinkAad = (
  messageId: string,
  from: string,
  to: string,
  senderNumber: string,
  receiverNumber: string,
): Bytes => compactJson(PAIRED_LINK_NS, messageId, from, to, senderNumber, receiverNumber)

/** Encrypts a packet for the pair with the contact at `to`. Rejects with a sentence for the user. */
export async function sealLinkFrame(
  localJid: string,
  to: string,
  packet: LinkPacket,
): Promise<{ id: string; child: Element }> {
  const scope = linkPairScope(bareJid(localJid), packet.id, bareJid(to))
  const valid =
    isLinkAddress(localJid, true) &&
    isLinkAddress(to) &&
    packet.body.length <= MAX_FRAME_BYTES &&
    parseLinkElement(buildLinkElement(packet), referenceNow())
  if (!scope || !valid) throw new Error('Недействительный сигнал Линка')
  const pair = (await readLinkPairRecord(scope))?.pair
  if (!pair) throw new Error('Устройства Линка ещё не связаны')

  const { action, sid, id: number, kind, ts, body } = packet
  const plain = compactJson(action, sid, number, kind, ts, body)
  if (plain.length > MAX_FRAME_BYTES) throw new Error('Сигнал Линка слишком большой')
  const id = newFrameId()
  const iv = randomBytes(IV_BYTES)
  const additionalData = pairedLinkAad(id, localJid, to, number, pair.peerId)
  const sealed = await crypto.subtle.encrypt({ name: 'AES-GCM', iv, additionalData }, pair.outgoing, plain)
  if ((await readLinkPairRecord(scope))?.pair?.fingerprint !== pair.fingerprint)
    throw new Error('Связь устройств Линка отозвана')
  const text = toBase64Url(new Uint8Array(sealed))
  return { id, child: xml('paired-link', { xmlns: PAIRED_LINK_NS, to, iv: toBase64Url(iv) }, text) }
}
