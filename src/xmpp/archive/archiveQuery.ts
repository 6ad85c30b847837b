/* XEP-0313: Message Archive Management, in pages by XEP-0059: Result Set Management */

import { makeId } from '@/core/ids'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { captureSession } from '@/xmpp/client/captureSession'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { whileConnected } from '@/xmpp/client/whileConnected'
import { recovery } from '@/xmpp/ports'
import { getDelayStamp } from '@/xmpp/receiving/messageElement'
import { noteArchivedAuthor } from '@/xmpp/rooms/groupAuthor'

export interface ArchiveItem {
  archiveId: string
  msg: Element
  ts: number | undefined
}

export interface ArchivePage {
  items: ArchiveItem[]
  complete: boolean
  first?: string
  last?: string
  count?: number
}

const mamCollectors = new Map<string, { room?: string; items: ArchiveItem[] }>()

/** Takes one result of a running query. True for every archive result, also a stray one. */
export function collectMamResult(message: Element): boolean {
  const result = message.getChild('result', NS.MAM)
  if (!result) return false
  const collector = mamCollectors.get(result.attrs.queryid ?? '')
  // Only the archive that was asked may answer: a result can name anybody as the sender of its message.
  const account = bareJid(useSession.getState().jid)
  if (!collector || (message.attrs.from?.toLowerCase() ?? account) !== (collector.room ?? account)) {
    log.debug('mam', 'result for unknown query')
    return true
  }
  const forwarded = result.getChild('forwarded', NS.FORWARD)
  const msg = forwarded?.getChild('message')
  if (!forwarded || !msg) return true
  if (collector.room) noteArchivedAuthor(msg, collector.room)
  collector.items.push({ archiveId: result.attrs.id ?? '', msg, ts: getDelayStamp(forwarded) })
  return true
}

export interface ArchiveOwner {
  readonly current: boolean
  /** Throws "MamQueryCancelled" once the results belong to an earlier account or connection, or to a group that was left. */
  check(): void
}

/** `room`: the group whose texts are read. They would bring it back after the user has deleted it. */
export function captureArchiveQuery(room = ''): ArchiveOwner {
  const { sameConnection } = captureSession()
  const wasListed = contactOf(room) !== undefined
  const replaced = recovery.keysReplaced()
  return {
    get current() {
      const isDeleted = wasListed && !contactOf(room)
      return sameConnection() && recovery.keysReplaced() === replaced && !isDeleted
    },
    check() {
      if (this.current) return
      const error = new Error('Archive query belongs to an earlier account or connection, or to a deleted group')
      error.name = 'MamQueryCancelled'
      throw error
    },
  }
}

interface ArchiveRequest {
  /** Prefix of the query's ids, in the log and in the stanzas. */
  prefix: string
  /** The room whose archive is asked; the own one without it. */
  room?: string
  /** Filters of the form, by their names. */
  filter?: Record<string, string>
  max: number
  /** The page before this id; an empty text asks for the newest page. */
  before?: string
  after?: string
}

const formField = (name: string, value: string, type?: string) =>
  xml('field', { var: name, ...(type && { type }) }, xml('value', {}, value))

function toNumber(text: string | null | undefined): number | undefined {
  const value = Number.parseInt(text ?? '', 10)
  return Number.isFinite(value) ? value : undefined
}

/** Comes in time also over a slow line. */
export const SMALL_PAGE = 60

/**
 * Asks for one page. A server can hang for longer than a query waits and still keep the connection; nothing else would
 * ask for that page again. A line that has become slow still carries a small one.
 */
export const queryArchive = (client: XmppClient, request: ArchiveRequest): Promise<ArchivePage> =>
  askOnce(client, request).catch((error: unknown) => {
    if (error instanceof Error && error.name === 'TimeoutError')
      return askOnce(client, { ...request, max: Math.min(request.max, SMALL_PAGE) })
    throw error
  })

/** The results arrive as messages before the answer, through `collectMamResult`. */
async function askOnce(client: XmppClient, request: ArchiveRequest): Promise<ArchivePage> {
  const { prefix, room, filter = {}, max, before, after } = request
  const queryid = makeId(prefix)
  const items: ArchiveItem[] = []
  mamCollectors.set(queryid, { room, items })
  const query = xml(
    'query',
    { xmlns: NS.MAM, queryid },
    xml(
      'x',
      { xmlns: NS.DATA_FORMS, type: 'submit' },
      formField('FORM_TYPE', NS.MAM, 'hidden'),
      ...Object.entries(filter).map(([name, value]) => formField(name, value)),
    ),
    xml(
      'set',
      { xmlns: NS.RSM },
      xml('max', {}, String(max)),
      before !== undefined && xml('before', {}, before),
      after && xml('after', {}, after),
    ),
  )
  try {
    const iq = xml('iq', { type: 'set', id: makeId(`${prefix}iq`), ...(room && { to: room }) }, query)
    const answer = await whileConnected(client, client.iqCaller.request(iq, 30_000), 'Not connected')
    const fin = answer.getChild('fin', NS.MAM) ?? answer.getChild('query', NS.MAM)?.getChild('fin')
    const set = fin?.getChild('set', NS.RSM)
    return {
      items,
      complete: fin?.attrs.complete === 'true' || fin?.attrs.complete === '1',
      first: set?.getChildText('first') || undefined,
      last: set?.getChildText('last') || undefined,
      count: toNumber(set?.getChildText('count')),
    }
  } finally {
    mamCollectors.delete(queryid)
  }
}
