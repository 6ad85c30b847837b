/* XEP-0084: User Avatar */

import { makeId } from '@/core/ids'
import { NS } from '@/core/namespaces'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { publishNode } from '@/xmpp/client/publishNode'

/** The two nodes in which an account publishes its photo. */
export const AVATAR_METADATA = 'urn:xmpp:avatar:metadata'
export const AVATAR_DATA = 'urn:xmpp:avatar:data'
type AvatarNode = typeof AVATAR_METADATA | typeof AVATAR_DATA

const QUERY_MS = 10_000
/** Servers slow a client down that sends much at once: a photo may well take fifteen seconds. */
const PHOTO_MS = 60_000

/** What the node's items hold: the latest one, or the one asked for. */
export async function queryAvatarItems(
  client: XmppClient,
  jid: string,
  node: AvatarNode,
  itemId?: string,
): Promise<Element[]> {
  const items = xml('items', { node, max_items: '1' }, itemId && xml('item', { id: itemId }))
  const query = xml('iq', { type: 'get', to: jid, id: makeId('avatar') }, xml('pubsub', { xmlns: NS.PUBSUB }, items))
  const answer = await client.iqCaller.request(query, QUERY_MS)
  return answer.getChild('pubsub', NS.PUBSUB)?.getChild('items')?.getChildren('item') ?? []
}

/** Publishes one item that contacts alone may read. `check` throws once it isn't wanted any more. */
export async function publishAvatarNode(
  client: XmppClient,
  node: AvatarNode,
  itemId: string,
  content: Element,
  check: () => void,
): Promise<void> {
  const isPhoto = node === AVATAR_DATA
  const options = { access_model: 'presence', persist_items: 'true', max_items: isPhoto ? '8' : '1' }
  const timeoutMs = isPhoto ? PHOTO_MS : QUERY_MS
  await publishNode(client, { node, itemId, content, options, idPrefix: 'avatarpub', timeoutMs }, { check })
}
