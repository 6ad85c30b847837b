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
  /** Yesterday's backup comes back without its newest messages. Their ids are never given again. */
  setBackBy(messages: number): void
  /** The places that it still has. */
  kept(): number[]
}

export function fakeArchive(): FakeArchive {
  let allowed = Infinity
  const lost = new Set<number>()
  const archive: FakeArchive = {
    client: {} as XmppClient,
    messages: [],
    pages: 0,
    stampOf: (place) => new Date(START + place * 1000).toISOString(),
    breaksAfter: (pages) => (allowed = archive.pages + pages),
    setBackBy(messages) {
      for (const place of archive.kept().toReversed().slice(0, messages)) lost.add(place)
    },
    kept: () => [...archive.messages.keys()].filter((place) => !lost.has(place)),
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
    const before = set.getChild('before')
    const cursor = set.getChildText(before ? 'before' : 'after')
    const kept = archive.kept()
    const at = kept.indexOf(Number(cursor))
    if (cursor && at < 0) return Promise.reject(Object.assign(new Error('unknown'), { condition: 'item-not-found' }))
    const rest = !cursor ? kept : before ? kept.slice(0, at) : kept.slice(at + 1)
    const page = before ? rest.slice(-max) : rest.slice(0, max)
    for (const place of page) {
      const delay = xml('delay', { xmlns: NS.DELAY, stamp: archive.stampOf(place) })
      const forwarded = xml('forwarded', { xmlns: NS.FORWARD }, delay, archive.messages[place])
      const result = { xmlns: NS.MAM, id: String(place), queryid: query.attrs.queryid! }
      collectMamResult(xml('message', { from: iq.attrs.to }, xml('result', result, forwarded)))
    }
    const complete = String(page.length === rest.length)
    const ends = page.length > 0 ? [xml('first', {}, String(page[0])), xml('last', {}, String(page.at(-1)))] : []
    return Promise.resolve(
      xml('iq', {}, xml('fin', { xmlns: NS.MAM, complete }, xml('set', { xmlns: NS.RSM }, ...ends))),
    )
  }
  archive.client = { iqCaller: { request: answer }, on() {}, removeListener() {} } as unknown as XmppClient
  return archive
}
