import { NS } from '@/core/namespaces'
import { wait } from '@/core/wait'
import { captureSession, type SameConnection } from '@/xmpp/client/captureSession'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { type Publication, publishNode } from '@/xmpp/client/publishNode'
import { encryption } from '@/xmpp/ports'
import { hasKeyForThisDevice } from '@/xmpp/receiving/deviceKeys'

/*
 * What the user's devices tell each other through his account. The server keeps it, and whoever has the password can
 * write there too: a note counts when a device sealed it that this one trusts.
 */

/** At the start there is a line before the keys are open. */
const KEYS_MS = 30_000
const LOOK_EVERY_MS = 500

/** True once notes can be opened; false when the line ends before. */
export async function waitForKeys(sameConnection: SameConnection): Promise<boolean> {
  for (let waited = 0; !encryption.isReady(); waited += LOOK_EVERY_MS) {
    if (waited >= KEYS_MS || !sameConnection()) return false
    await wait(LOOK_EVERY_MS)
  }
  return sameConnection()
}

/** Notes the text for the user's other devices. Null when it can't be sealed now; rejects when the server refuses. */
export async function publishSealed(text: string, publication: Omit<Publication, 'content'>): Promise<Element | null> {
  const { client, account, sameConnection } = captureSession()
  if (!client || !encryption.canEncrypt()) return null
  const sealed = await encryption.encryptMessage(account, text)
  const content = sealed.ok && sealed.mayStillGo() && sealed.elements.find((part) => part.is('encrypted', NS.OMEMO))
  if (!content || !sameConnection()) return null
  await publishNode(client, { ...publication, content })
  return content
}

/** The text of a note; null when it isn't for this device, or from one that it doesn't trust now. */
export async function openSealed(item: Element): Promise<string | null> {
  const { account } = captureSession()
  const sealed = item.getChild('encrypted', NS.OMEMO)
  const message = xml('message', { type: 'chat', from: account, to: account, id: item.attrs.id }, sealed)
  if (!sealed || !hasKeyForThisDevice(message)) return null
  const text = await encryption.decryptMessage(message, { historyReplay: true })
  return encryption.isTrusted(account, Number(sealed.getChild('header')?.attrs.sid)) ? text : null
}
