import type { ArchivePage } from '@/xmpp/archive/archiveQuery'

const MAX_WAITING_PAGES = 4
/** A page waits this long, so that several can be handled together. */
const GATHER_MS = 500

export const isLastPage = ({ complete, last, items }: ArchivePage, cursor: string | undefined): boolean =>
  complete || !last || last === cursor || !items.some(({ archiveId }) => archiveId === last)

/**
 * Asks for page after page, so that the server works while the caller does. Each call answers all pages that have come
 * since the last one, at least one; a failure follows the pages before it. Not to be called after the last page.
 */
export function readAhead(
  ask: (after: string | undefined) => Promise<ArchivePage>,
  cursor: string | undefined,
  maxPages: number,
): () => Promise<ArchivePage[]> {
  const waiting: ArchivePage[] = []
  let pagesLeft = maxPages
  /** The running request; kept after a failure, which ends the reading. */
  let asking: Promise<void> | undefined

  function askOn(): void {
    if (asking || pagesLeft === 0 || waiting.length === MAX_WAITING_PAGES) return
    asking = ask(cursor).then((page) => {
      waiting.push(page)
      pagesLeft = isLastPage(page, cursor) ? 0 : pagesLeft - 1
      cursor = page.last
      asking = undefined
      askOn()
    })
    asking.catch(() => {}) // handled below, after the pages before it
  }

  async function gatherMore(): Promise<void> {
    let timer: ReturnType<typeof setTimeout> | undefined
    const late = new Promise<boolean>((resolve) => (timer = setTimeout(resolve, GATHER_MS, false)))
    const came = (page: Promise<void>) =>
      Promise.race([
        late,
        page.then(
          () => true,
          () => false,
        ),
      ])
    while (asking && (await came(asking)));
    clearTimeout(timer)
  }

  askOn()
  return async () => {
    if (waiting.length === 0) await asking
    await gatherMore()
    const pages = waiting.splice(0)
    askOn()
    return pages
  }
}
