import { NS } from '@/core/namespaces'
import { collectMamResult } from '@/xmpp/archive/archiveQuery'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'

const START = Date.parse('2026-05-01T12:00:00Z')

/** A server that answers archive queries. The id of a message is its place. */
export interface FakeArchive {
  client: XmppClient
  messages: Element[]
  /** Pages asked for so far. */
  pages: number
  /** The messages come a second apart. */
  stampOf: (place: number) => string
  /** No answer comes after that many further pages. */
  breaksAfter(pages: number): void
}

export function fakeArchive(): FakeArchive {
  let allowed = Infinity
  const archive: FakeArchive = {
    client: {} as XmppClient,
    messages: [],
    pages: 0,
    stampOf: (place) => new Date(START + place * 1000).toISOString(),
    breaksAfter: (pages) => (allowed = archive.pages + pages),
  }

  const answer = (iq: Element): Promise<Element> => {
    if (archive.pages >= allowed) {
      allowed = Infinity
      return Promise.reject(new Error('timeout'))
    }
    archive.pages++
    const query = iq.getChild('query')!
    const set = query.getChild('set')!
    const max = Number(set.getChildText('max'))
    if (Number(set.getChildText('after') ?? 0) > archive.messages.length)
      return Promise.reject(Object.assign(new Error('unknown'), { condition: 'item-not-found' }))
    const before = set.getChild('before') && Number(set.getChildText('before') || archive.messages.length)
    const first = before === undefined ? Number(set.getChildText('after') ?? -1) + 1 : Math.max(0, before - max)
    const end = before ?? Math.min(first + max, archive.messages.length)
    for (let place = first; place < end; place++) {
      const delay = xml('delay', { xmlns: NS.DELAY, stamp: archive.stampOf(place) })
      const forwarded = xml('forwarded', { xmlns: NS.FORWARD }, delay, archive.messages[place])
      const result = { xmlns: NS.MAM, id: String(place), queryid: query.attrs.queryid! }
      collectMamResult(xml('message', { from: iq.attrs.to }, xml('result', result, forwarded)))
    }
    const complete = String(before === undefined ? end === archive.messages.length : first === 0)
    const ends = end > first ? [xml('first', {}, String(first)), xml('last', {}, String(end - 1))] : []
    return Promise.resolve(
      xml('iq', {}, xml('fin', { xmlns: NS.MAM, complete }, xml('set', { xmlns: NS.RSM }, ...ends))),
    )
  }
  archive.client = { iqCaller: { request: answer }, on() {}, removeListener() {} } as unknown as XmppClient
  return archive
}
