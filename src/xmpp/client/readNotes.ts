import { makeId } from '@/core/ids'
import { NS } from '@/core/namespaces'
import { LINE_BROKE } from '@/xmpp/client/captureSession'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { isAnswer } from '@/xmpp/client/publishNode'
import { whileConnected } from '@/xmpp/client/whileConnected'

const ANSWER_MS = 10_000

/**
 * The items of one of the account's own nodes: all, or those named. Empty when the node doesn't exist, or the server
 * supports none. Rejects when it doesn't answer.
 */
export async function readNotes(client: XmppClient, node: string, ids: readonly string[] = []): Promise<Element[]> {
  const items = xml('items', { node }, ...ids.map((id) => xml('item', { id })))
  const iq = xml('iq', { type: 'get', id: makeId('notes') }, xml('pubsub', { xmlns: NS.PUBSUB }, items))
  try {
    const answer = await whileConnected(client, client.iqCaller.request(iq, ANSWER_MS), LINE_BROKE)
    return answer.getChild('pubsub', NS.PUBSUB)?.getChild('items')?.getChildren('item') ?? []
  } catch (error) {
    if (isAnswer(error)) return []
    throw error
  }
}
