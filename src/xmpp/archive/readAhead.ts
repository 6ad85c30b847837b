import { type ArchivePage, SMALL_PAGE } from '@/xmpp/archive/archiveQuery'

const MAX_WAITING_PAGES = 4
/** Servers mostly give no more at once. */
const LARGE_PAGE = 240
/** Over a line that is slower, a larger page might not come in time. */
const SOON_MS = 1000

export const isLastPage = ({ complete, last, items }: ArchivePage, cursor: string | undefined): boolean =>
  complete || !last || last === cursor || !items.some(({ archiveId }) => archiveId === last)

/**
 * Asks for page after page, so that the server works while the caller does; the pages grow as long as they come fast.
 * Each call answers the next one; a failure follows the pages before it. Not to be called after the last page.
 */
export function readAhead(
  ask: (after: string | undefined, max: number) => Promise<ArchivePage>,
  cursor: string | undefined,
  maxPages: number,
): () => Promise<ArchivePage> {
  const waiting: ArchivePage[] = []
  let pagesLeft = maxPages
  let size = SMALL_PAGE
  /** The running request; kept after a failure, which ends the reading. */
  let asking: Promise<void> | undefined

  function askOn(): void {
    if (asking || pagesLeft === 0 || waiting.length === MAX_WAITING_PAGES) return
    const askedAt = performance.now()
    asking = ask(cursor, size).then((page) => {
      size = performance.now() - askedAt < SOON_MS ? Math.min(2 * size, LARGE_PAGE) : SMALL_PAGE
      waiting.push(page)
      pagesLeft = isLastPage(page, cursor) ? 0 : pagesLeft - 1
      cursor = page.last
      asking = undefined
      askOn()
    })
    asking.catch(() => {}) // handled below, after the pages before it
  }

  askOn()
  return async () => {
    if (waiting.length === 0) await asking
    const page = waiting.shift()!
    askOn()
    return page
  }
}
