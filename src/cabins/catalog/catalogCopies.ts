import { toHex } from '@/core/bytes'
import { elText } from '@/core/elements'
import { makeId } from '@/core/ids'
import { keepItem, keepItemAnyway } from '@/core/keptStorage'
import { NS } from '@/core/namespaces'
import { readItem } from '@/core/storedItem'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { whileConnected } from '@/xmpp/client/whileConnected'

export const ROOM_NS = 'urn:tremzor:room:0'
const DEVICE_KEY = 'tremzor.room.catalogDevice'
const BLOB_KEY_PREFIX = 'tremzor.room.catalogBlob.v2:'
/** Beside a local copy that the server lacks. */
const UNSENT_KEY_PREFIX = 'tremzor.room.catalogUnsent:'

const keepSurely = (key: string, text: string) => keepItem(key, text) && readItem(key) === text

let deviceId = ''

/** Names this device's copy on the server. */
function catalogDeviceId(): string {
  deviceId ||= readItem(DEVICE_KEY) ?? ''
  if (!/^[0-9a-f]{16}$/.test(deviceId)) {
    deviceId = toHex(crypto.getRandomValues(new Uint8Array(8)))
    keepItemAnyway(DEVICE_KEY, deviceId) // under another name it wouldn't find its copy again
  }
  return deviceId
}

const catalogNamespace = (device: string): string => `${ROOM_NS}:device:${device}:v2`

export const readCatalogBlob = (account: string): string => readItem(BLOB_KEY_PREFIX + account) ?? ''
/** Whether it was stored. */
export const writeCatalogBlob = (account: string, sealed: string): boolean =>
  keepSurely(BLOB_KEY_PREFIX + account, sealed)

export const isBlobUnsent = (account: string): boolean => Boolean(readItem(UNSENT_KEY_PREFIX + account))
export const noteBlobUnsent = (account: string): boolean => keepSurely(UNSENT_KEY_PREFIX + account, '1')
export const noteBlobSent = (account: string): void => void keepItem(UNSENT_KEY_PREFIX + account, null)

const ask = (client: XmppClient, iq: Element) => whileConnected(client, client.iqCaller.request(iq), 'Нет сети')

export async function fetchServerCatalogBlob(client: XmppClient): Promise<string> {
  const xmlns = catalogNamespace(catalogDeviceId())
  const question = xml('query', { xmlns: NS.PRIVATE }, xml('catalog', { xmlns }))
  const answer = await ask(client, xml('iq', { type: 'get', id: makeId('rcat') }, question))
  const query = answer.getChild('query', NS.PRIVATE) ?? answer.getChild('query')
  const catalog = query?.getChild('catalog', xmlns) ?? query?.getChild('catalog')
  return (catalog?.attrs.blob ?? elText(catalog)).trim()
}

export async function sendCatalogBlob(client: XmppClient, blob: string): Promise<void> {
  // A server takes an element without content for a wish to delete it.
  const catalog = xml('catalog', { xmlns: catalogNamespace(catalogDeviceId()), blob }, 'sealed')
  const query = xml('query', { xmlns: NS.PRIVATE }, catalog)
  await ask(client, xml('iq', { type: 'set', id: makeId('rcats') }, query))
}
