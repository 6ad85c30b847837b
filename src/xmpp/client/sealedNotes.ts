import { NS } from '@/core/namespaces'
import { wait } from '@/core/wait'
import { captureSession, type SameConnection } from '@/xmpp/client/captureSession'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { type Publication, publishNode } from '@/xmpp/client/publishNode'
import { encryption } from '@/xmpp/ports'
import { hasKeyForThisDevice } from '@/xmpp/receiving/deviceKeys'

/*
 * Encrypted data through which the user's devices inform each other. The server stores it, and whoever has the password
 * can write there too: an item counts only when a device that this one trusts encrypted it.
 */

/** How long to wait for the keys, which load after the connection is there. */
const KEYS_MS = 30_000
const LOOK_EVERY_MS = 500

/** True once the keys are loaded; false when the connection is lost before. */
export async function waitForKeys(sameConnection: SameConnection): Promise<boolean> {
  for (let waited = 0; !encryption.isReady(); waited += LOOK_EVERY_MS) {
    if (waited >= KEYS_MS || !sameConnection()) return false
    await wait(LOOK_EVERY_MS)
  }
  return sameConnection()
}

/**
 * Publishes the text, encrypted for the user's other devices. Null when it can't be encrypted now; rejects when the
 * server refuses.
 */
export async function publishSealed(text: string, publication: Omit<Publication, 'content'>): Promise<Element | null> {
  const { client, account, sameConnection } = captureSession()
  if (!client || !encryption.canEncrypt()) return null
  const sealed = await encryption.encryptMessage(account, text)
  const content = sealed.ok && sealed.mayStillGo() && sealed.elements.find((part) => part.is('encrypted', NS.OMEMO))
  if (!content || !sameConnection()) return null
  await publishNode(client, { ...publication, content })
  return content
}

/** The text of such an item; null when it isn't for this device, or from one that isn't trusted now. */
export async function openSealed(item: Element): Promise<string | null> {
  const { account } = captureSession()
  const sealed = item.getChild('encrypted', NS.OMEMO)
  const message = xml('message', { type: 'chat', from: account, to: account, id: item.attrs.id }, sealed)
  if (!sealed || !hasKeyForThisDevice(message)) return null
  const opened = await encryption.decryptMessage(message, { occasion: 'past' })
  const isTrusted = encryption.isTrusted(account, Number(sealed.getChild('header')?.attrs.sid))
  return isTrusted && opened.is === 'text' ? opened.text : null
}
