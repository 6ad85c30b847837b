import { type RefObject, useEffect, useRef, useState } from 'react'

/** Rows drawn at first, and more of them whenever the end comes near: a search lays all of them out at once. */
const ROWS = 50

/**
 * The beginning of a long list. `end` belongs to an element behind it, which stands only while there is `more`. What has
 * grown stays while the list is about the same: notes change all the time, and whoever has scrolled would lose his place.
 */
export function useGrowingRows<Item, Mark extends Element>(
  items: readonly Item[],
  subject: string,
): { drawn: readonly Item[]; more: boolean; end: RefObject<Mark | null> } {
  const [shown, setShown] = useState({ subject, rows: ROWS })
  const rows = shown.subject === subject ? shown.rows : ROWS
  const end = useRef<Mark>(null)
  useEffect(() => {
    if (!end.current) return undefined
    const observer = new IntersectionObserver(
      ([entry]) => entry!.isIntersecting && setShown({ subject, rows: rows + ROWS }),
      { root: end.current.closest('.notes-explorer'), rootMargin: '600px' }, // a margin counts for the root alone
    )
    observer.observe(end.current)
    return () => observer.disconnect()
  }, [items, subject, rows])
  return { drawn: items.slice(0, rows), more: items.length > rows, end }
}
