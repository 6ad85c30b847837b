import { serverNow } from '@/core/serverTime'
import { xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { forOwnDevices, publishNode } from '@/xmpp/client/publishNode'
import { readNotes } from '@/xmpp/client/readNotes'

/*
 * When the user hid his place last, noted in his own account. A device that was away reads it before it shows him.
 */

const NODE = 'urn:tremzor:geo:hidden:0'
const OPTIONS = forOwnDevices('1')
/** What a clock may be ahead. A note from further on would keep the user hidden until then, whatever he decides. */
const EARLY_MS = 300_000

/** 0 when he never did, as far as the server knows. Rejects when it doesn't answer. */
export async function readHiding(client: XmppClient): Promise<number> {
  const [item] = await readNotes(client, NODE)
  const at = Number(item?.getChild('hidden', NODE)?.attrs.at)
  return at <= serverNow() + EARLY_MS ? at : 0
}

/** A newer note stays. */
export async function noteHiding(client: XmppClient, at: number): Promise<void> {
  if ((await readHiding(client)) >= at) return
  const content = xml('hidden', { xmlns: NODE, at: String(at) })
  await publishNode(client, { node: NODE, itemId: 'current', content, options: OPTIONS, idPrefix: 'geoh' })
}
