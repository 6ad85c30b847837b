import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { CONTROL_NS } from '@/core/protocol/controlPayload'
import { oldTextKey } from '@/crypto/keys/oldTextKeys'
import { type KeyBatch, workerBatch } from '@/crypto/keys/workerOperations'
import { expectNewPins, hydratePeerIdentityPins } from '@/crypto/manager/deviceLists'
import { captureReceiveOperation, omemo, type ReceiveCapture } from '@/crypto/manager/managerState'
import { notePreKeyUsed } from '@/crypto/manager/ownDevices'
import { isReady } from '@/crypto/manager/readiness'
import { readEncryptedElement, type ReceivedElement } from '@/crypto/manager/receivedElement'
import { messageDigest } from '@/crypto/payload/messageDigest'
import { payloadCacheAddress } from '@/crypto/payload/omemoPayload'
import { resolveDeviceTrust } from '@/crypto/trust/deviceTrust'
import type { Element } from '@/xmpp/client/createXmppClient'
import type { ArchivedMessage } from '@/xmpp/ports'
import { isReaction } from '@/xmpp/receiving/messageElement'
import { groupAuthorOf } from '@/xmpp/rooms/groupAuthor'

/** Decrypted texts, until `decryptMessage` asks for them. */
const opened = new WeakMap<Element, string>()

/** The text of a message that was decrypted with its page. Answers once. */
export function takeOpened(message: Element): string | undefined {
  const text = opened.get(message)
  opened.delete(message)
  return text
}

interface Closed {
  message: Element
  sentAt?: number
  element: ReceivedElement
  sender: string
  cacheAddress: string
  digest: string | undefined
}

/**
 * Decrypts archived messages, oldest first. `decryptMessage` then finds their texts ready, and handles whatever failed
 * here. The sessions may be saved later: after a crash the archive is read again from where `saveWaitingKeys` was last
 * asked. `wereRead`: mostly, so that old keys are looked for first. The first text of a session that is long forgotten
 * would begin it anew, and the next answer would go there.
 */
export async function openTogether(messages: readonly ArchivedMessage[], wereRead = false): Promise<void> {
  const { deviceId } = omemo
  if (!isReady() || deviceId === null) return
  try {
    await openAll(
      messages.filter(({ msg }) => !opened.has(msg)),
      deviceId,
      wereRead,
    )
  } catch (error) {
    log.warn('omemo', 'archived messages not opened together', error)
  }
}

async function openAll(messages: readonly ArchivedMessage[], deviceId: number, wereRead: boolean): Promise<void> {
  const capture = captureReceiveOperation(deviceId)
  const { account } = capture
  const found = await Promise.all(messages.map((message) => readClosed(message, account, deviceId)))
  capture.check()
  const sealed = found.filter((message) => message !== null)
  const closed = wereRead ? await withoutKnownKeys(account, sealed) : sealed
  await Promise.all([...new Set(closed.map(({ sender }) => sender))].map(hydratePeerIdentityPins))
  capture.check()
  const readable = closed.filter(
    ({ sender, element }) => !resolveDeviceTrust(sender, element.senderDevice, { recordUnknown: false }).reason,
  )
  if (readable.length < 2) return // nothing is gained for a single message

  // All at once: the worker takes them in this order, and never waits for the next.
  const texts = await workerBatch(account, (keys) => Promise.all(readable.map((one) => openOne(one, keys, capture))), {
    maySaveLater: !wereRead,
  })
  capture.check()
  for (const [place, text] of texts.entries()) if (text !== null) opened.set(readable[place]!.message, text)
  log.info('omemo', 'archived messages opened together', {
    of: messages.length,
    opened: texts.filter((text) => text !== null).length,
  })
}

/** Most are in the worker's cache, and the old keys of years take a phone a second to read. */
async function withoutKnownKeys(account: string, messages: readonly Closed[]): Promise<readonly Closed[]> {
  const cached = await workerBatch(account, (keys) =>
    Promise.all(messages.map(({ cacheAddress }) => keys.getCachedPayloadKey(cacheAddress))),
  )
  const known = await Promise.all(
    messages.map(async ({ cacheAddress }, place) => cached[place] ?? (await oldTextKey(account, cacheAddress))),
  )
  return messages.filter((_message, place) => !known[place])
}

async function readClosed(
  { msg: message, ts: sentAt }: ArchivedMessage,
  account: string,
  thisDevice: number,
): Promise<Closed | null> {
  // Of control messages only reactions are read from the archive, and a call that rings now needs its key.
  if (message.getChild('control', CONTROL_NS) && !isReaction(message)) return null
  const element = readEncryptedElement(message, account, thisDevice)
  if (typeof element === 'string' || !element.payloadB64 || element.keys.length === 0) return null
  const { from, to, type } = message.attrs
  const group = type === 'groupchat'
  const sender = group ? groupAuthorOf(message) : bareJid(from)
  if (!sender) return null
  const destination = group ? bareJid(from) : bareJid(to) || account
  const context = { sender, senderDevice: element.senderDevice, destination, group }
  return {
    message,
    sentAt,
    element,
    sender,
    cacheAddress: await payloadCacheAddress(context, element.ivB64, element.payloadB64),
    digest: await messageDigest(message),
  }
}

async function openOne(
  { sentAt, element, sender, cacheAddress, digest }: Closed,
  keys: KeyBatch,
  capture: ReceiveCapture,
): Promise<string | null> {
  const { senderDevice, ivB64, payloadB64 } = element
  if (await keys.getCachedPayloadKey(cacheAddress)) return null
  const payload = { ivB64, payloadB64: payloadB64!, hash: cacheAddress, messageDigest: digest, sentAt }
  for (const { bodyB64, prekey } of element.keys)
    try {
      capture.check()
      const { text } = await keys.decryptPayload(sender, senderDevice, bodyB64, prekey, payload)
      resolveDeviceTrust(sender, senderDevice)
      expectNewPins(sender)
      if (prekey) notePreKeyUsed()
      return text
    } catch {
      // `decryptMessage` finds out why
    }
  return null
}
