import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { type KeyBatch, workerBatch } from '@/crypto/keys/workerOperations'
import { expectNewPins, hydratePeerIdentityPins } from '@/crypto/manager/deviceLists'
import { mucRealSenderJid } from '@/crypto/manager/heldGroupStanzas'
import { captureReceiveOperation, omemo } from '@/crypto/manager/managerState'
import { notePreKeyUsed } from '@/crypto/manager/ownDevices'
import { isReady } from '@/crypto/manager/readiness'
import { readEncryptedElement, type ReceivedElement } from '@/crypto/manager/receivedElement'
import { payloadCacheAddress } from '@/crypto/payload/omemoPayload'
import { resolveDeviceTrust } from '@/crypto/trust/deviceTrust'
import type { Element } from '@/xmpp/client/createXmppClient'

/** Messages whose keys are in the cache only because they were opened here. */
const openedNow = new WeakSet<Element>()

/** Whether the message hadn't been opened before its page was. Answers once. */
export const wasOpenedNow = (message: Element): boolean => openedNow.delete(message)

interface Closed {
  message: Element
  element: ReceivedElement
  sender: string
  cacheAddress: string
}

/**
 * Opens the keys of archived messages, oldest first, and saves the sessions once for all of them. `decryptMessage`
 * then finds each key in the payload-key cache. Whatever doesn't open here is left to it.
 */
export async function openTogether(messages: readonly Element[]): Promise<void> {
  const { deviceId } = omemo
  if (!isReady() || deviceId === null) return
  try {
    await openAll(messages, deviceId)
  } catch (error) {
    log.warn('omemo', 'archived messages not opened together', error)
  }
}

async function openAll(messages: readonly Element[], deviceId: number): Promise<void> {
  const capture = captureReceiveOperation(deviceId)
  const closed = (await Promise.all(messages.map((message) => readClosed(message, capture.account, deviceId)))).filter(
    (message) => message !== null,
  )
  await Promise.all([...new Set(closed.map(({ sender }) => sender))].map(hydratePeerIdentityPins))
  capture.check()
  const readable = closed.filter(
    ({ sender, element }) => !resolveDeviceTrust(sender, element.senderDevice, { recordUnknown: false }).reason,
  )
  if (readable.length < 2) return // one alone saves nothing

  const opened = await workerBatch(capture.account, async (keys) => {
    let count = 0
    for (const closedMessage of readable) {
      capture.check()
      if (!(await openOne(closedMessage, keys))) continue
      openedNow.add(closedMessage.message)
      count += 1
    }
    return count
  })
  log.info('omemo', 'archived messages opened together', { of: messages.length, opened })
}

async function readClosed(message: Element, account: string, thisDevice: number): Promise<Closed | null> {
  const element = readEncryptedElement(message, account, thisDevice)
  if (typeof element === 'string' || !element.payloadB64 || element.keys.length === 0) return null
  const { from, to, type } = message.attrs
  const group = type === 'groupchat'
  const sender = group ? mucRealSenderJid(from ?? '') : bareJid(from)
  if (!sender) return null
  const destination = group ? bareJid(from) : bareJid(to) || account
  const context = { sender, senderDevice: element.senderDevice, destination, group }
  return {
    message,
    element,
    sender,
    cacheAddress: await payloadCacheAddress(context, element.ivB64, element.payloadB64),
  }
}

async function openOne({ element, sender, cacheAddress }: Closed, keys: KeyBatch): Promise<boolean> {
  const { senderDevice, ivB64, payloadB64 } = element
  if (await keys.getCachedPayloadKey(cacheAddress)) return false
  const payload = { ivB64, payloadB64: payloadB64!, hash: cacheAddress }
  for (const { bodyB64, prekey } of element.keys)
    try {
      await keys.decryptPayload(sender, senderDevice, bodyB64, prekey, payload)
      resolveDeviceTrust(sender, senderDevice)
      expectNewPins(sender)
      if (prekey) notePreKeyUsed()
      return true
    } catch {
      // `decryptMessage` finds out why
    }
  return false
}
