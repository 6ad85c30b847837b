import { bareJid } from '@/core/jid'
import { workerBatch, workerEncryptKey, workerGetPublicBundle } from '@/crypto/keys/workerOperations'
import { hydratePeerIdentityPins } from '@/crypto/manager/deviceLists'
import { encryptedElement } from '@/crypto/manager/encryptedElement'
import { captureOperation, omemo } from '@/crypto/manager/managerState'
import { canEncrypt } from '@/crypto/manager/readiness'
import { ensureSession } from '@/crypto/manager/sessions'
import { isNoSessionError } from '@/crypto/manager/wrapKeys'
import { payloadTexts, sealOmemoPayload } from '@/crypto/payload/omemoPayload'
import { isVerifiedRosterDevice, pinDeviceIdentity, resolveDeviceTrust } from '@/crypto/trust/deviceTrust'
import type { PeerBundle, PublicBundle } from '@/crypto/worker/protocol'
import type { Element } from '@/xmpp/client/createXmppClient'

/** A device in the same cabin, whose keys came over the call itself. */
export interface CabinDevice {
  jid: string
  deviceId: number
  bundle: PeerBundle
  /** Whether the cabin still names it there. */
  isCurrent: () => boolean
}

/** Answers a check whether the device may still read us; null when it may not. */
async function admit({ jid, deviceId, bundle, isCurrent }: CabinDevice): Promise<(() => boolean) | null> {
  const peer = bareJid(jid)
  const capture = captureOperation()
  const isUsable = () => {
    capture.check()
    return canEncrypt() && capture.deviceId !== null && capture.deviceId === omemo.deviceId && isCurrent()
  }
  const isAllowed = () => isUsable() && resolveDeviceTrust(peer, deviceId, { recordUnknown: false }).allowEncrypt

  if (!isUsable()) return null
  await hydratePeerIdentityPins(peer)
  return isUsable() && pinDeviceIdentity(peer, deviceId, bundle.identityKey) && isAllowed() ? isAllowed : null
}

const openSession = ({ jid, deviceId, bundle }: CabinDevice) => ensureSession(bareJid(jid), deviceId, { bundle })

/** Encrypts a signal for the device alone. Null as soon as it loses its trust or its place. */
export async function encryptCabinCall(device: CabinDevice, text: string): Promise<Element[] | null> {
  const { account, deviceId: thisDevice } = captureOperation()
  const { deviceId } = device
  const peer = bareJid(device.jid)
  const isAllowed = await admit(device)
  if (!isAllowed || (isVerifiedRosterDevice(peer, deviceId) && !(await openSession(device)))) return null
  const { keyB64, ivB64, payloadB64 } = payloadTexts(await sealOmemoPayload(text))
  if (!isAllowed()) return null
  const wrap = () => workerEncryptKey(account, peer, deviceId, keyB64)
  // Tried without asking for a session first: mostly there is one, and each question to the worker waits for all that
  // is being saved.
  const key = await wrap().catch(async (error: unknown) => {
    if (!isNoSessionError(error)) throw error
    return (await openSession(device)) && isAllowed() ? wrap() : null
  })
  if (!key || !isAllowed()) return null
  return [encryptedElement(thisDevice!, [{ deviceId, prekey: key.prekey, bodyB64: key.body }], ivB64, payloadB64)]
}

/** Derives the next message key ahead, so that a signal needn't wait for it to be saved. */
export async function prepareCabinCall(device: CabinDevice): Promise<void> {
  const { account } = captureOperation()
  if (await admit(device)) await workerBatch(account, (keys) => keys.prepareNext([bareJid(device.jid)]))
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
