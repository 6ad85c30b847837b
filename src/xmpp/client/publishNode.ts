/* XEP-0060: Publish-Subscribe, XEP-0163: Personal Eventing Protocol */

import { conditionOf } from '@/core/errorText'
import { makeId } from '@/core/ids'
import { NS } from '@/core/namespaces'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'

/** Who may read a node and how much it keeps, by the names of the fields without "pubsub#". */
type NodeOptions = Readonly<Record<string, string>>

/** Options for data that only the account's own devices read, when they ask. */
export const forOwnDevices = (most: string): NodeOptions => ({
  persist_items: 'true',
  max_items: most,
  send_last_published_item: 'never',
  access_model: 'whitelist',
})

const field = (name: string, value: string, type?: string) => xml('field', { var: name, type }, xml('value', {}, value))

const optionsForm = (form: 'publish-options' | 'node_config', options: NodeOptions): Element =>
  xml(
    'x',
    { xmlns: NS.DATA_FORMS, type: 'submit' },
    field('FORM_TYPE', `${NS.PUBSUB}#${form}`, 'hidden'),
    ...Object.entries(options).map(([name, value]) => field(`pubsub#${name}`, value)),
  )

/** Changes the named options of one of the account's own nodes; the server keeps the others. */
export const configureRequest = (node: string, options: NodeOptions, idPrefix: string): Element =>
  xml(
    'iq',
    { type: 'set', id: makeId(idPrefix) },
    xml('pubsub', { xmlns: NS.PUBSUB_OWNER }, xml('configure', { node }, optionsForm('node_config', options))),
  )

/** Removes one of the account's own nodes with all that it holds. */
export const deleteNode = (client: XmppClient, node: string): Promise<Element> =>
  client.iqCaller.request(
    xml('iq', { type: 'set', id: makeId('gone') }, xml('pubsub', { xmlns: NS.PUBSUB_OWNER }, xml('delete', { node }))),
  )

/** The node exists with other options, such as those of another program or an older version. */
const hasOtherOptions = (error: unknown): boolean =>
  Boolean(
    (error as { element?: Element } | undefined)?.element?.getChild('precondition-not-met', `${NS.PUBSUB}#errors`),
  )

/** Whether the server answered, in contrast to a timeout or a lost connection. */
export const isAnswer = (error: unknown) => conditionOf(error) !== ''

export interface Publication {
  node: string
  /** Without one the server chooses. */
  itemId?: string
  content: Element
  options: NodeOptions
  idPrefix: string
  /** How long one request may take. */
  timeoutMs?: number
}

interface PublishManner {
  /** Decides after which refusals the node is configured; by default, when it has other options. */
  configureAfter?: (refusal: unknown) => boolean
  /** Publishes without the options when the server refuses them. Contacts at least may then read the node. */
  orPlainly?: boolean
  /** For the log. */
  tell?: (step: 'refused' | 'configured' | 'not configured' | 'refused again', error?: unknown) => void
  /** Throws once the publication isn't wanted any more; called before and after each request. */
  check?: () => void
}

/**
 * Publishes an item in the account's own service under the given options, and configures the node when it has others.
 * Answers which way it went; rejects with the last refusal.
 */
export async function publishNode(
  client: XmppClient,
  { node, itemId, content, options, idPrefix, timeoutMs }: Publication,
  { configureAfter = hasOtherOptions, orPlainly = false, tell = () => {}, check = () => {} }: PublishManner = {},
): Promise<'at once' | 'once configured' | 'plainly'> {
  const request = async (iq: Element) => {
    check()
    await client.iqCaller.request(iq, timeoutMs)
    check()
  }
  const publish = (withOptions: boolean) => {
    const item = xml('publish', { node }, xml('item', { id: itemId }, content))
    const form = withOptions && xml('publish-options', {}, optionsForm('publish-options', options))
    return request(xml('iq', { type: 'set', id: makeId(idPrefix) }, xml('pubsub', { xmlns: NS.PUBSUB }, item, form)))
  }

  let refusal: unknown
  try {
    await publish(true)
    return 'at once'
  } catch (error) {
    refusal = error
    tell('refused', error)
  }
  if (configureAfter(refusal)) {
    let failure: 'not configured' | 'refused again' = 'not configured'
    try {
      await request(configureRequest(node, options, idPrefix))
      tell('configured')
      failure = 'refused again'
      await publish(true)
      return 'once configured'
    } catch (error) {
      refusal = error
      tell(failure, error)
    }
  }
  if (!orPlainly || !isAnswer(refusal)) throw refusal
  await publish(false)
  return 'plainly'
}
