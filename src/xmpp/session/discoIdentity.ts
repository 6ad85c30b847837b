/* XEP-0030: Service Discovery, XEP-0115: Entity Capabilities */

import { childElements } from '@/core/elements'
import { NS } from '@/core/namespaces'
import { type Element, xml } from '@/xmpp/client/createXmppClient'

const IDENTITY = { category: 'client', type: 'pc', name: 'Tremzor' }
const CAPS_NODE = 'urn:tremzor:client'

const FEATURES = [
  NS.JINGLE,
  NS.CALL_ENCRYPTED,
  'urn:tremzor:cabin-voice-keys:1',
  NS.JINGLE_RTP,
  NS.JINGLE_RTP_HDREXT,
  NS.JINGLE_ICE_UDP,
  NS.JINGLE_DTLS,
  NS.JINGLE_MESSAGE,
  'urn:xmpp:jingle:apps:rtp:audio',
  'urn:xmpp:jingle:apps:rtp:video',
  NS.CARBONS,
  NS.RECEIPTS,
  NS.CHATSTATES,
  NS.CHAT_MARKERS,
  NS.MAM,
  NS.OMEMO,
  NS.REACTIONS,
  // "+notify" asks the contacts' servers for their changes.
  `${NS.OMEMO}.devicelist+notify`,
  NS.MDS_DISPLAYED,
  `${NS.MDS_DISPLAYED}+notify`,
  `${NS.BOOKMARKS2}+notify`,
  'urn:xmpp:avatar:metadata+notify',
]

/** What this program can do, as others may ask. */
export const buildDiscoInfo = (node?: string): Element =>
  xml(
    'query',
    { xmlns: NS.DISCO_INFO, ...(node ? { node } : {}) },
    xml('identity', { ...IDENTITY }),
    ...FEATURES.map((feature) => xml('feature', { var: feature })),
  )

async function computeVer(): Promise<string> {
  const features = childElements(buildDiscoInfo())
    .filter(({ name }) => name === 'feature')
    .map(({ attrs }) => attrs.var ?? '')
    .toSorted((a, b) => (a < b ? -1 : 1)) // by code units, in no language's order
  const text = [`${IDENTITY.category}/${IDENTITY.type}//${IDENTITY.name}`, ...features, ''].join('<')
  const digest = await crypto.subtle.digest('SHA-1', new TextEncoder().encode(text))
  return btoa(String.fromCharCode(...new Uint8Array(digest)))
}

let ver: Promise<string> | undefined

/** A hash of the whole list, sent with presences, so that a server asks for the list only once. */
const entityCapsVer = (): Promise<string> => (ver ??= computeVer())

export async function presenceWithCaps(): Promise<Element> {
  const known = await entityCapsVer().catch(() => undefined)
  return xml(
    'presence',
    {},
    known && xml('c', { xmlns: 'http://jabber.org/protocol/caps', hash: 'sha-1', node: CAPS_NODE, ver: known }),
  )
}
