import { makeId } from '@/core/ids'
import { NS } from '@/core/namespaces'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'

/** The two nodes in which an account publishes its photo, as XEP-0084 has them. */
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

/** Who may read a node, and how much it keeps. */
function nodeOptions(node: AvatarNode, form: 'publish-options' | 'node_config'): Element {
  const field = (name: string, value: string) => xml('field', { var: name }, xml('value', {}, value))
  return xml(
    'x',
    { xmlns: NS.DATA_FORMS, type: 'submit' },
    xml('field', { var: 'FORM_TYPE', type: 'hidden' }, xml('value', {}, `${NS.PUBSUB}#${form}`)),
    field('pubsub#access_model', 'presence'),
    field('pubsub#persist_items', 'true'),
    field('pubsub#max_items', node === AVATAR_DATA ? '8' : '1'),
  )
}

const publishing = (node: AvatarNode, itemId: string, payload: Element) =>
  xml(
    'iq',
    { type: 'set', id: makeId('avatarpub') },
    xml(
      'pubsub',
      { xmlns: NS.PUBSUB },
      xml('publish', { node }, xml('item', { id: itemId }, payload)),
      xml('publish-options', {}, nodeOptions(node, 'publish-options')),
    ),
  )

const configuring = (node: AvatarNode) =>
  xml(
    'iq',
    { type: 'set', id: makeId('avatarcfg') },
    xml('pubsub', { xmlns: NS.PUBSUB_OWNER }, xml('configure', { node }, nodeOptions(node, 'node_config'))),
  )

/** The node exists with other options, such as those of another program. */
const hasOtherOptions = (error: unknown) =>
  Boolean(
    (error as { element?: Element } | undefined)?.element?.getChild('precondition-not-met', `${NS.PUBSUB}#errors`),
  )

/** Publishes one item that contacts alone may read. `check` throws once it isn't wanted any more. */
export async function publishAvatarNode(
  client: XmppClient,
  node: AvatarNode,
  itemId: string,
  payload: Element,
  check: () => void,
): Promise<void> {
  check()
  const publish = () =>
    client.iqCaller.request(publishing(node, itemId, payload), node === AVATAR_DATA ? PHOTO_MS : QUERY_MS)
  try {
    await publish()
  } catch (error) {
    if (!hasOtherOptions(error)) throw error
    check()
    await client.iqCaller.request(configuring(node), QUERY_MS)
    check()
    await publish()
  }
  check()
}
