import {
  assertCurrent,
  cabinListIq,
  cabinServiceContext,
  isNotOffered,
  newCabinListRequestId,
  ServiceError,
} from '@/cabins/service/serviceRequest'
import { CABIN_ROOM_PREFIX } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { mucServiceHost } from '@/xmpp/rooms/roomJid'

const MOST_ENTRIES = 2000
const LONGEST_NAME = 180

interface ListedCabin {
  jid: string
  name: string
}

function parseCabinItem(jid: string, name: string, domain: string): ListedCabin | undefined {
  if (!jid || /[\s/]/.test(jid)) return undefined
  const address = jid.toLowerCase()
  const [local, host, ...rest] = address.split('@')
  if (rest.length > 0 || !local?.startsWith(CABIN_ROOM_PREFIX) || host !== mucServiceHost(domain)) return undefined
  return { jid: address, name: name.trim().slice(0, LONGEST_NAME) || 'Каюта' }
}

type Entry = [jid: string, name: string]

interface Store {
  question: () => Element
  /** Undefined when the answer isn't one. */
  entriesIn: (answer: Element) => Element[] | undefined
  read: (entry: Element) => Entry | undefined
}

const privateStore: Store = {
  question: () => xml('query', { xmlns: NS.PRIVATE }, xml('storage', { xmlns: NS.BOOKMARKS })),
  entriesIn: (answer) =>
    answer.getChild('query', NS.PRIVATE)?.getChild('storage', NS.BOOKMARKS)?.getChildren('conference'),
  read: ({ attrs }) => [attrs.jid ?? '', attrs.name ?? ''],
}

const publishedStore: Store = {
  question: () => xml('pubsub', { xmlns: NS.PUBSUB }, xml('items', { node: NS.BOOKMARKS2 })),
  entriesIn(answer) {
    const items = answer.getChild('pubsub', NS.PUBSUB)?.getChild('items')
    return items?.attrs.node === NS.BOOKMARKS2 ? items.getChildren('item') : undefined
  },
  read(item) {
    const conference = item.getChild('conference', NS.BOOKMARKS2)
    return conference && [item.attrs.id ?? '', conference.attrs.name ?? '']
  },
}

/** The cabins among the account's bookmarks. `incomplete`: there may be more than could be read. */
export async function scanCabinBookmarks(): Promise<{ rows: ListedCabin[]; incomplete: boolean }> {
  const context = cabinServiceContext()
  const stores = [privateStore, publishedStore]
  const ask = ({ question }: Store) =>
    cabinListIq(context, xml('iq', { type: 'get', id: newCabinListRequestId() }, question()))
  const answers = await Promise.allSettled(stores.map(ask))
  assertCurrent(context)

  const cabins = new Map<string, ListedCabin>()
  let incomplete = false
  let readable = false
  for (const [index, answer] of answers.entries()) {
    const { entriesIn, read } = stores[index]!
    if (answer.status === 'rejected') {
      if (answer.reason instanceof ServiceError && answer.reason.condition === 'item-not-found') readable = true
      else if (!isNotOffered(answer.reason)) incomplete = true
      continue
    }
    const entries = entriesIn(answer.value)
    if (entries) readable = true
    if (!entries || entries.length > MOST_ENTRIES) incomplete = true
    for (const entry of entries?.slice(0, MOST_ENTRIES) ?? []) {
      const [jid, name] = read(entry) ?? ['', '']
      const cabin = parseCabinItem(jid, name, context.domain)
      if (cabin) cabins.set(cabin.jid, cabin)
    }
  }
  if (!readable) throw new ServiceError('Не удалось прочитать список кают. Проверьте связь и попробуйте снова.')
  return { rows: [...cabins.values()], incomplete }
}
