import { bareJid } from '@/core/jid'
import { workerEncryptKey, workerGetPublicBundle } from '@/crypto/keys/workerOperations'
import { hydratePeerIdentityPins } from '@/crypto/manager/deviceLists'
import { encryptedElement } from '@/crypto/manager/encryptedElement'
import { captureOperation, omemo } from '@/crypto/manager/managerState'
import { canEncrypt } from '@/crypto/manager/readiness'
import { ensureSession } from '@/crypto/manager/sessions'
import { payloadTexts, sealOmemoPayload } from '@/crypto/payload/omemoPayload'
import { pinDeviceIdentity, resolveDeviceTrust } from '@/crypto/trust/deviceTrust'
import type { PeerBundle, PublicBundle } from '@/crypto/worker/protocol'
import type { Element } from '@/xmpp/client/createXmppClient'

/**
 * Seals a cabin call's signal for one device, whose keys came over the call itself. Null as soon as the device loses
 * its trust or `stillCurrent` says no.
 */
export async function encryptCabinCall(
  jid: string,
  text: string,
  deviceId: number,
  bundle: PeerBundle,
  stillCurrent: () => boolean,
): Promise<Element[] | null> {
  const peer = bareJid(jid)
  const capture = captureOperation()
  const { account, deviceId: thisDevice } = capture
  const isUsable = () => {
    capture.check()
    return canEncrypt() && thisDevice !== null && thisDevice === omemo.deviceId && stillCurrent()
  }
  const isAllowed = () => isUsable() && resolveDeviceTrust(peer, deviceId, { recordUnknown: false }).allowEncrypt

  if (!isUsable()) return null
  await hydratePeerIdentityPins(peer)
  if (!isUsable() || !pinDeviceIdentity(peer, deviceId, bundle.identityKey) || !isAllowed()) return null
  if (!(await ensureSession(peer, deviceId, bundle)) || !isAllowed()) return null
  const { keyB64, ivB64, payloadB64 } = payloadTexts(await sealOmemoPayload(text))
  if (!isAllowed()) return null
  const { body, prekey } = await workerEncryptKey(account, peer, deviceId, keyB64)
  if (!isAllowed()) return null
  return [encryptedElement(thisDevice!, [{ deviceId, prekey, bodyB64: body }], ivB64, payloadB64)]
}

/** This device's public keys, for somebody who answers its cabin call. */
export async function cabinCallPublicBundle(jid: string): Promise<PublicBundle | null> {
  const capture = captureOperation()
  const { account, deviceId } = capture
  if (!canEncrypt() || bareJid(jid) !== account || deviceId === null) return null
  const bundle = await workerGetPublicBundle(account)
  capture.check()
  return canEncrypt() && bundle.deviceId === deviceId && omemo.deviceId === deviceId ? bundle : null
}
