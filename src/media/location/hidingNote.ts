import { makeId } from '@/core/ids'
import { NS } from '@/core/namespaces'
import { serverNow } from '@/core/serverTime'
import { LINE_BROKE } from '@/xmpp/client/captureSession'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { isAnswer, forOwnDevices, publishNode } from '@/xmpp/client/publishNode'
import { whileConnected } from '@/xmpp/client/whileConnected'

/*
 * When the user hid his place last, noted in his own account. A device that was away reads it before it shows him.
 */

const NODE = 'urn:tremzor:geo:hidden:0'
const OPTIONS = forOwnDevices('1')
const ANSWER_MS = 10_000
/** What a clock may be ahead. A note from further on would keep the user hidden until then, whatever he decides. */
const EARLY_MS = 300_000

/** None when nothing was noted, or the server keeps no notes. Rejects when it doesn't answer. */
export async function readNotes(client: XmppClient, node: string): Promise<Element[]> {
  const question = xml('pubsub', { xmlns: NS.PUBSUB }, xml('items', { node }))
  const iq = xml('iq', { type: 'get', id: makeId('geoh') }, question)
  try {
    const answer = await whileConnected(client, client.iqCaller.request(iq, ANSWER_MS), LINE_BROKE)
    return answer.getChild('pubsub', NS.PUBSUB)?.getChild('items')?.getChildren('item') ?? []
  } catch (error) {
    if (isAnswer(error)) return []
    throw error
  }
}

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
