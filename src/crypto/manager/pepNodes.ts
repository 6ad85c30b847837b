import { makeId } from '@/core/ids'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import type { PeerBundle, PublicBundle } from '@/crypto/worker/protocol'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { configureRequest, publishNode } from '@/xmpp/client/publishNode'

/** The two kinds of nodes in which every account announces its devices and their public keys. */
export const DEVICE_LIST_NODE = `${NS.OMEMO}.devicelist`
export const bundleNode = (deviceId: number): string => `${NS.OMEMO}.bundles:${deviceId}`

const MAX_DEVICE_ID = 2147483647
const idPrefix = (node: string) => (node === DEVICE_LIST_NODE ? 'omdl' : 'omb')

export const readRequest = (jid: string, node: string): Element =>
  xml(
    'iq',
    { type: 'get', to: jid, id: makeId(idPrefix(node)) },
    xml('pubsub', { xmlns: NS.PUBSUB }, xml('items', { node })),
  )

/** Whoever writes in a group needs the keys of people who aren't his contacts. */
const OPEN = { access_model: 'open' }

/** Publishes keys for everybody to read. `check` throws once that isn't wanted any more. */
export async function publishKeyNode(
  client: XmppClient,
  node: string,
  content: Element,
  check?: () => void,
): Promise<void> {
  const way = await publishNode(
    client,
    { node, content, options: OPEN, idPrefix: idPrefix(node) },
    { orPlainly: true, check, tell: (step, error) => log.info('omemo', 'key node', { node, step, error }) },
  )
  if (way === 'plainly') log.warn('omemo', 'keys published for contacts only', { node })
}

/** Makes a node public that was published for contacts only. */
export const openKeyNodeRequest = (node: string): Element => configureRequest(node, OPEN, idPrefix(node))

export const deviceListElement = (deviceIds: readonly number[]): Element =>
  xml('list', { xmlns: NS.OMEMO }, ...deviceIds.map((id) => xml('device', { id: String(id) })))

export const bundleElement = (keys: PublicBundle): Element =>
  xml(
    'bundle',
    { xmlns: NS.OMEMO },
    xml('signedPreKeyPublic', { signedPreKeyId: String(keys.signedPreKeyId) }, keys.signedPreKeyPubB64),
    xml('signedPreKeySignature', {}, keys.signedPreKeySigB64),
    xml('identityKey', {}, keys.identityKeyB64),
    xml('prekeys', {}, ...keys.preKeys.map(({ id, pubB64 }) => xml('preKeyPublic', { preKeyId: String(id) }, pubB64))),
  )

/** Some servers and clients lose a namespace on the way; the name alone then decides. */
const childOf = (parent: Element | undefined, name: string, xmlns: string) =>
  parent?.getChild(name, xmlns) ?? parent?.getChild(name)

/** What the node's item holds, from the reply to a read. */
export function itemContent(reply: Element, name: 'list' | 'bundle'): Element | undefined {
  const items = childOf(childOf(reply, 'pubsub', NS.PUBSUB), 'items', NS.PUBSUB)
  return childOf(childOf(items, 'item', NS.PUBSUB), name, NS.OMEMO)
}

interface ListedDevices {
  ids: number[]
  /** Every entry had a usable id: nobody is missing from `ids`. */
  complete: boolean
}

export function readDeviceList(list: Element | undefined): ListedDevices {
  const all = (list?.getChildren('device') ?? []).map((device) => Number(device.attrs.id ?? NaN))
  return {
    ids: all.filter((id) => Number.isFinite(id) && id > 0),
    complete: list !== undefined && all.every((id) => Number.isInteger(id) && id > 0 && id <= MAX_DEVICE_ID),
  }
}

/** An absent key id means 1; 0 is an id like any other. */
const keyId = (id: string | undefined) => (id === undefined ? 1 : Number(id))

const keyText = (element: Element | undefined) => (element?.text() ?? '').replace(/\s/g, '')

/** The published keys with one prekey, chosen at random so that two senders rarely take the same. */
export function readBundle(bundle: Element, deviceId: number): PeerBundle | null {
  const signed = bundle.getChild('signedPreKeyPublic')
  const identityKey = keyText(bundle.getChild('identityKey'))
  const publicKey = keyText(signed)
  const signature = keyText(bundle.getChild('signedPreKeySignature'))
  const signedId = keyId(signed?.attrs.signedPreKeyId)
  if (!identityKey || !publicKey || !signature || !Number.isInteger(signedId)) return null
  const offered = (bundle.getChild('prekeys')?.getChildren('preKeyPublic') ?? [])
    .map((preKey) => ({ keyId: keyId(preKey.attrs.preKeyId), publicKey: keyText(preKey) }))
    // In the XML, a prekey with id 0 looks like none.
    .filter((preKey) => Number.isInteger(preKey.keyId) && preKey.keyId > 0 && preKey.publicKey)
  const preKey = offered[crypto.getRandomValues(new Uint32Array(1))[0]! % offered.length]
  return {
    identityKey,
    registrationId: deviceId & 0x3fff || 1, // isn't published
    signedPreKey: { keyId: signedId, publicKey, signature },
    ...(preKey && { preKey }),
  }
}
